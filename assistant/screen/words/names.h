// How a name that somebody gives is compared with the names that are there. A page's controls are found by the
// same rule, in assistant/browser/page/scripts/find.js; testing/names.h holds the cases that both must pass.
#pragma once
#include <string>
#include <string_view>
#include <vector>

namespace screen {

enum class NameFit {
    Exact,
    Same,    // but for letter case, accents, marks and blanks
    Begins,  // with those whole words
    None,
};
NameFit FitOf(std::string_view name, std::string_view wanted);

// Who has chosen the words: the model, which sees what is there, or somebody who could not.
enum class Wording { OfTheModel, Fixed };

// The places of those that fit best. A name that merely contains the words never fits: "Save" is not "Don't
// save". Where several are left, none may be taken.
std::vector<std::size_t> Named(const std::vector<std::string>& names, std::string_view wanted,
                               Wording wording = Wording::OfTheModel);

// For a refusal, quoted: those that share a word with it. Empty when none does.
std::string Nearest(const std::vector<std::string>& names, std::string_view wanted);

}  // namespace screen
