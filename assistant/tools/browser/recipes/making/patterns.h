// What the names of elements, the texts around them and addresses say. Each is to be searched for in a text.
#pragma once
#include <re2/re2.h>

#include <string_view>

namespace tools::pattern {

inline const re2::LazyRE2 PaymentPage{R"((?i)payment|/pay\b|/pay[/.?#]|checkout|billing)"};
inline const re2::LazyRE2 Price{
    R"((?i)(₹|rs\.?|inr|\$|€|£|usd|eur|aed)\s?\d|\d[\d,.]*\s?(₹|inr|usd|eur|aed)\b)"};
inline const re2::LazyRE2 ClockTime{R"(\b([01]?\d|2[0-3])[:.][0-5]\d\b)"};
inline const re2::LazyRE2 MonthOrWeekday{
    R"((?i)\b(jan(uary)?|feb(ruary)?|mar(ch)?|apr(il)?|may|june?|july?|aug(ust)?|sept?(ember)?|oct(ober)?|)"
    R"((nov|dec)(ember)?|(sun|mon|tues?|wed(nes)?|thu(rs)?|fri|sat(ur)?)(day)?)\b)"};
inline const re2::LazyRE2 Email{R"([\w.+-]+@[\w-]+(\.[\w-]+)+)"};
inline const re2::LazyRE2 LongNumber{R"(\d(?:[ -]?\d){7,})"};
// The answer to a banner, or the press that closes something.
inline const re2::LazyRE2 DismissPress{
    R"((?i)^\W*(accept( all)?( cookies)?|accept essential( only)?|essential only|necessary only|)"
    R"(reject( all| non-essential)?|decline|allow( all)?|got it|ok(ay)?|close( banner| panel| dialog)?|)"
    R"(no,? thanks|not now|maybe later|dismiss|skip for now|continue without( accepting)?|×|✕|x)\W*$|cookie)"};

// What ends a piece of work, and opens no field for the next.
inline const re2::LazyRE2 FinishingPress{
    R"((?i)^\W*(save|keep|send|post|submit|publish|create|update|delete|remove|done|finish|apply)\b)"};

inline bool In(std::string_view text, const re2::RE2& pattern) { return RE2::PartialMatch(text, pattern); }
inline bool In(std::string_view text, const re2::LazyRE2& pattern) { return In(text, *pattern); }

}  // namespace tools::pattern
