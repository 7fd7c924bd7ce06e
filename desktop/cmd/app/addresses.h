// "kovowenlo://" addresses, by which the web console and the command line reach the application.
#pragma once
#include <string>

#include "base/context.h"

namespace app {

enum class AddressAction { Connect, Update, Open };

base::Result<AddressAction> ActionOf(const std::string& address);

// Asks the desktop's own server. Whatever fails counts as nobody.
bool IsSignedIn(base::Context& ctx, std::uint16_t port, const std::string& token);

void OpenConnectPage();  // in the person's browser

}  // namespace app
