/*
 * Finds the names of months and days by asking the C library for them in a locale opened for the
 * purpose, so the process's own locale stays as it is. localeOf picks a table row by Windows
 * number or two-letter tag, whatever the region, and DayNamesIn copies the names out before that
 * locale is freed. An unlisted language and a locale that cannot be opened both end as nullopt.
 */
#include "xlsx/values/day_names.h"

#include <langinfo.h>
#include <locale.h>
#if __has_include(<xlocale.h>)
#include <xlocale.h>
#endif

#include <charconv>
#include <memory>

#include "base/text.h"

namespace xlsx {
namespace {

// By the lower ten bits of the number that Windows gives a language; 0 is the reader's own. Where a month is
// written otherwise beside a day, as in Russian, systems don't agree on the form that stands alone.
constexpr struct {
    int Number;
    const char* Locale;
} languages[] = {
    {0, "C"},
    {0x06, "da_DK.UTF-8"},
    {0x07, "de_DE.UTF-8"},
    {0x09, "C"},
    {0x0A, "es_ES.UTF-8"},
    {0x0C, "fr_FR.UTF-8"},
    {0x10, "it_IT.UTF-8"},
    {0x13, "nl_NL.UTF-8"},
    {0x14, "nb_NO.UTF-8"},
    {0x16, "pt_PT.UTF-8"},
    {0x1D, "sv_SE.UTF-8"},
};

const char* localeOf(std::string_view language) {
    const auto tag = text::Lower(language.substr(0, language.find('-')));
    unsigned number = 0;
    const auto end = language.data() + language.size();
    // "de" and "da" are hexadecimal digits too, so a number needs more than two characters. "407"
    // is read whole and its lower ten bits, 7, choose de_DE; "de-DE" stops at the hyphen and goes
    // by its tag.
    const bool isNumber = std::from_chars(language.data(), end, number, 16).ptr == end && language.size() > 2;
    for (const auto& known : languages)
        if (isNumber ? int(number & 0x3FF) == known.Number
                     : std::string_view(known.Locale).substr(0, 2) == tag || (tag == "en" && known.Number == 9))
            return known.Locale;
    return nullptr;
}

}  // namespace

std::optional<DayNames> DayNamesIn(std::string_view language) {
    const auto name = localeOf(language);
    const std::unique_ptr<std::remove_pointer_t<locale_t>, decltype(&::freelocale)> locale(
        name ? ::newlocale(LC_ALL_MASK, name, nullptr) : nullptr, &::freelocale);
    if (!locale) return std::nullopt;
    constexpr nl_item months[] = {MON_1, MON_2, MON_3, MON_4,  MON_5,  MON_6,
                                  MON_7, MON_8, MON_9, MON_10, MON_11, MON_12},
                      shortMonths[] = {ABMON_1, ABMON_2, ABMON_3, ABMON_4,  ABMON_5,  ABMON_6,
                                       ABMON_7, ABMON_8, ABMON_9, ABMON_10, ABMON_11, ABMON_12},
                      days[] = {DAY_1, DAY_2, DAY_3, DAY_4, DAY_5, DAY_6, DAY_7},
                      shortDays[] = {ABDAY_1, ABDAY_2, ABDAY_3, ABDAY_4, ABDAY_5, ABDAY_6, ABDAY_7};
    DayNames names;
    const auto ask = [&](auto& texts, const auto& items) {
        for (std::size_t at = 0; at < texts.size(); at++) texts[at] = ::nl_langinfo_l(items[at], locale.get());
    };
    ask(names.Months, months);
    ask(names.ShortMonths, shortMonths);
    // DAY_1 is Sunday, which matches the 0 of Calendar::Weekday that showDay uses as index.
    ask(names.Days, days);
    ask(names.ShortDays, shortDays);
    return names;
}

}  // namespace xlsx
