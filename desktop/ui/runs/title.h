// What a chat is called in the sidebar.
#pragma once
#include <string>
#include <string_view>

namespace ui {

// Its own title, else its first message without what an automation's run has put around it.
std::string ChatTitle(std::string_view title, std::string_view firstMessage);

}  // namespace ui
