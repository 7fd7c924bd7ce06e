// The ids of chats, groups and the installation.
#pragma once
#include <string>

namespace store {

std::string NewOrderedUuid();  // version 7: later ones sort later

}  // namespace store
