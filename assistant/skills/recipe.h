// A site recipe: a path through one web site that the browser can walk again without the model choosing each
// step. It never pays, and holds no secret and nothing personal. Saved as a skill (recipe_store.h).
#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "assistant/skills/skill.h"
#include "base/json/json.h"

namespace re2 {
class RE2;
}

namespace assistant {

// A value that a run supplies. Steps refer to it as {{name}}.
struct RecipeParam {
    std::string Name;
    std::string About;
    std::string Kind;       // "date" (YYYY-MM-DD), or empty
    bool Personal = false;  // one of the person's details: it keeps no example and no default
    std::string Example;
    std::string Default;
};
constexpr auto JsonFields(const RecipeParam&) {
    return json::Fields{
        json::Field("name", &RecipeParam::Name),
        json::Field("about", &RecipeParam::About, json::WhenSet),
        json::Field("kind", &RecipeParam::Kind, json::WhenSet),
        json::Field("personal", &RecipeParam::Personal, json::WhenSet),
        json::Field("example", &RecipeParam::Example, json::WhenSet),
        json::Field("default", &RecipeParam::Default, json::WhenSet),
    };
}

// What must hold after a step.
struct RecipeCheck {
    std::string URL;   // a part of the page's address
    std::string Text;  // that the page shows
};
constexpr auto JsonFields(const RecipeCheck&) {
    return json::Fields{
        json::Field("url", &RecipeCheck::URL, json::WhenSet),
        json::Field("text", &RecipeCheck::Text, json::WhenSet),
    };
}

struct RecipeStep {
    std::string Action;     // "open", "click", "type", "check", "press", "wait", "decide", "handover"
    std::string Role;       // of the element: "button", "textbox"…
    std::string Name;       // the element's, or the field's label
    std::string Near;       // a text beside or above it that tells it from others of that name
    std::string Place;      // else "2 of 3", of fields that read alike
    std::string Text;       // the address, what is typed or set, the keys, or what is waited for
    std::string Choose;     // the suggestion to pick after typing
    bool Whole = false;     // what is chosen reads just as the value, and not only begins so
    bool Add = false;       // the text comes behind what the field holds
    bool Optional = false;  // skipped when its element doesn't show
    std::optional<RecipeCheck> Expect;
    std::string Ask;      // what is to be decided
    std::string Deed;     // "type", "attach" or "sign in", where that is asked for and not a press
    std::string Options;  // what there was to choose from when it was recorded
    std::string Title;    // what the page is handed over for

    std::string Words() const;  // one sentence for people

    // The texts that may hold placeholders. The pointers live as long as the step.
    std::vector<std::string*> Texts();
    std::vector<std::string> Texts() const;
};
constexpr auto JsonFields(const RecipeStep&) {
    return json::Fields{
        json::Field("action", &RecipeStep::Action),
        json::Field("role", &RecipeStep::Role, json::WhenSet),
        json::Field("name", &RecipeStep::Name, json::WhenSet),
        json::Field("near", &RecipeStep::Near, json::WhenSet),
        json::Field("place", &RecipeStep::Place, json::WhenSet),
        json::Field("text", &RecipeStep::Text, json::WhenSet),
        json::Field("choose", &RecipeStep::Choose, json::WhenSet),
        json::Field("whole", &RecipeStep::Whole, json::WhenSet),
        json::Field("add", &RecipeStep::Add, json::WhenSet),
        json::Field("optional", &RecipeStep::Optional, json::WhenSet),
        json::Field("expect", &RecipeStep::Expect, json::WhenSet),
        json::Field("ask", &RecipeStep::Ask, json::WhenSet),
        json::Field("deed", &RecipeStep::Deed, json::WhenSet),
        json::Field("options", &RecipeStep::Options, json::WhenSet),
        json::Field("title", &RecipeStep::Title, json::WhenSet),
    };
}

struct Recipe {
    std::string Name;  // the skill's
    std::string Title;
    std::string Site;  // as RecipeSite gives it
    std::int64_t Version = 1;
    std::string Saved;  // YYYY-MM-DD
    std::vector<RecipeParam> Params;
    std::vector<std::string> Dismiss;  // covers to close when they are in the way: cookie banners and the like
    std::vector<RecipeStep> Steps;

    base::Result<> Validate() const;

    base::Result<std::string> Document() const;  // its SKILL.md; only of a valid one
    std::string Description() const;             // for the listing of skills
    std::string ParamsLine() const;              // "from (e.g. Pune), date (YYYY-MM-DD)"

    std::vector<std::string> UsedParams() const;  // those that a step refers to, as they are declared
    // The steps of one run, with the values in the place of the placeholders.
    base::Result<std::vector<RecipeStep>> Bind(const std::map<std::string, std::string>& values) const;
};
constexpr auto JsonFields(const Recipe&) {
    return json::Fields{
        json::Field("title", &Recipe::Title),
        json::Field("site", &Recipe::Site),
        json::Field("version", &Recipe::Version),
        json::Field("saved", &Recipe::Saved, json::WhenSet),
        json::Field("params", &Recipe::Params, json::WhenSet),
        json::Field("dismiss", &Recipe::Dismiss, json::WhenSet),
        json::Field("steps", &Recipe::Steps),
    };
}

// The valid recipe in a skill's last "recipe" block.
base::Result<Recipe> ParseRecipe(const Skill& skill);

// What a parameter of that name holds: "email", "mobile", "first_name", "last_name", "date", "from", "to", or
// empty.
std::string ParamKind(std::string_view name);
// The site that an address is filed under: its host, without "www.".
std::string RecipeSite(std::string_view address);

// Each to be searched for in a text.
const re2::RE2& PayingPressPattern();  // the name of an element that pays or orders
const re2::RE2& SecretFieldPattern();  // the label of a field for card details, a password or a code
const re2::RE2& PlaceholderPattern();  // captures the parameter's name

}  // namespace assistant
