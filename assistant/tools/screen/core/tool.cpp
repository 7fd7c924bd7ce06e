/*
 * Fits the texts that the model reads to the system at hand, by swapping the Mac's keys and
 * programs for others. The two functions ask different sources: keys go by the controller's own
 * computer, programs by the system this program runs on, as no controller is passed to them.
 */
#include "assistant/tools/screen/core/tool.h"

#include "base/text.h"
#include "config/version.h"

namespace tools {

std::string WithSystemsKeys(const screen::Controller& control, std::string_view description) {
    if (control.Computer.Ports.System == screen::System::Mac) return std::string(description);
    return text::ReplaceAll(description, "cmd+s", "ctrl+s") +
           " This computer runs Linux: shortcuts take ctrl, and cmd is the Super key.";
}

std::string WithSystemsPrograms(std::string_view description) {
    // Whole phrases are swapped, from top to bottom, each in the outcome of the one before. A new
    // replacement must therefore not contain a phrase further down.
    constexpr std::pair<std::string_view, std::string_view> elsewhere[] = {
        {"TextEdit, Numbers, Finder, Mail, System Settings",
         "a text editor, the file manager, mail, the settings"},
        {R"("TextEdit" or "Numbers")", R"("Text Editor" or "LibreOffice Calc")"},
        {R"("Numbers" or "Finder")", R"("LibreOffice Calc" or "Files")"},
        {"Safari", "Firefox"},
        {"opens System Settings at its switch", "says what is missing"},
        {"in Numbers", "in LibreOffice"},
    };
    std::string said(description);
    if (config::RunningSystem == "darwin") return said;
    for (const auto& [macs, others] : elsewhere) said = text::ReplaceAll(said, macs, others);
    return said;
}

}  // namespace tools
