// One more thing that a Tool may say about a call (tool.h).
#pragma once
#include "assistant/tool.h"

namespace assistant {

inline constexpr std::string_view HiddenSecret = "••••••";  // in its place

// Its calls may hold a password. What the run tells of them is stored with the chat, and shown.
class HoldsSecrets {
public:
    virtual ~HoldsSecrets() = default;
    virtual Arguments WithoutSecrets(const Arguments& arguments) const = 0;
};

}  // namespace assistant
