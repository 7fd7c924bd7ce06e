/*
 * Compares the exact text that formats give, with its signs, blanks and rounding, row by row, and
 * then checks GeneralNumber on its own. The rows use the 1900 calendar; two checks after them
 * cover what the 1904 one changes.
 */
#include "xlsx/values/number_format.h"

#include <gtest/gtest.h>

namespace xlsx {
namespace {

// The results are those of the npm package numfmt, or those that real workbooks store.
TEST(NumberFormat, ShowsWhatApplicationsShow) {
    constexpr auto accounting = R"(_(* #,##0.00_);_(* \(#,##0.00\);_(* "-"??_);_(@_))";
    // 46327 is 1 November 2026, and .6041666667 of a day is 14.5 of its 24 hours: 14:30.
    constexpr double afternoon = 46327.6041666667;
    const std::tuple<const char*, Value, const char*> cases[] = {
        {"0.00", 2.675, "2.68"},
        {"0.00", -0.004, "0.00"},
        {"0.000000000000000", 12.3456, "12.345600000000000"},
        {"#,##0", 1.5e20, "150,000,000,000,000,000,000"},
        {"#.##", 0.5, ".5"},
        {"?.??", 1, "1.  "},
        {R"(0.0,,"M")", 1234567.891, "1.2M"},
        {"0.00%", -0.004, "-0.40%"},
        {"[<=9999999]###-####;(###) ###-####", 5551234567.0, "(555) 123-4567"},
        {R"([>=1000]0,"k";0)", -1, "-1"},
        {R"([>100]"hi";[<-5]"lo";0.0)", -1, "-1.0"},
        {accounting, -1234.567, " (1,234.57)"},
        {accounting, 0, " -   "},
        {accounting, "txt", " txt "},
        {"0;-0;;@", 0, ""},
        {";;;@-", true, "TRUE-"},
        {"[$€-407]#,##0", -1, "-€1"},
        {R"(General" kg")", afternoon, "46327.60417 kg"},
        {"0.00E+00", 0.999999, "1.00E+00"},
        {"##0.0E+0", 12345, "12.3E+3"},
        {"##0.0E+0", 0, "000.0E+0"},
        {"#|e+|#", 123456.789, "1|e|+5"},
        {"# ?/?", 1.25, "1 1/4"},
        {"# ?/8", 2.675, "2 5/8"},
        {"?/?", 2.5, "5/2"},
        {"dddd, mmmm d, yyyy", afternoon, "Sunday, November 1, 2026"},
        {"m/d/yy h:mm AM/PM", afternoon, "11/1/26 2:30 PM"},
        {"yyyy-mm-dd", 60, "1900-02-29"},
        {"yyyy-mm-dd", -1, "none"},
        {"d hh:mm:ss", 46327.99999999, "2 00:00:00"},
        {"[h]:mm:ss.0", 1.5, "36:00:00.0"},
        {"s:m", 3.14159, "53:23"},
    };
    // "none" stands for a date that Show refuses, such as -1 here.
    for (const auto& [code, value, want] : cases)
        EXPECT_EQ(NumberFormat(code).Show(value, {}).value_or("none"), want) << code;
    // Day 0 has weekday (0 + 5) % 7 = 5, a Friday.
    EXPECT_EQ(NumberFormat("ddd yyyy-mm-dd").Show(0, {.From1904 = true}), "Fri 1904-01-01");
    // With the 1900 calendar this would be nullopt, as Show puts a minus before a time only for
    // 1904.
    EXPECT_EQ(NumberFormat("h:mm").Show(-0.25, {.From1904 = true}), "-6:00");
}

TEST(NumberFormat, GeneralTakesElevenCharacters) {
    const std::pair<double, const char*> cases[] = {
        {0, "0"},
        {1.0 / 3, "0.333333333"},
        {-1234567.891234, "-1234567.891"},
        {100, "100"},
        {12345678901.5, "12345678902"},
        {1e-7, "0.0000001"},
        {1.5e11, "1.5E+11"},
        {1.123459e-10, "1.12346E-10"},
    };
    // A minus does not count: -1234567.891 has eleven characters after it. 1.5e11 would need
    // twelve digits, so it gets an exponent.
    for (const auto& [number, want] : cases) EXPECT_EQ(GeneralNumber(number), want);
}

}  // namespace
}  // namespace xlsx
