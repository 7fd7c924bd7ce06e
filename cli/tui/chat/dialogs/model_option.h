// A model that the host offers to the chat's picker.
#pragma once
#include <string>
#include <string_view>

namespace cli::tui::chat {

// Choosing a cloud model with this badge asks the person to sign in first.
inline constexpr std::string_view SignInRequired = "Sign in required";

struct ModelOption {
    std::string Name;
    std::string Description;  // one line
    bool Recommended = false;
    bool Cloud = false;             // it needs the person's account
    std::string AvailabilityBadge;  // a short note
    std::string SignInURL;
};

}  // namespace cli::tui::chat
