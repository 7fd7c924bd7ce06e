#include "base/time.h"

#include <fmt/format.h>

#include <algorithm>
#include <ctime>
#include <optional>
#include <utility>

#include "base/text.h"

namespace base {
namespace {

constexpr std::int64_t billion = 1'000'000'000;

// The digits of a fraction, without the zeros that say nothing: 250000000 is "25".
std::string_view significant(std::string_view digits) {
    return digits.substr(0, digits.find_last_not_of('0') + 1);
}

std::tm fieldsOf(std::int64_t seconds, std::int32_t offset) {
    std::time_t shifted = seconds + offset;
    std::tm fields{};
    gmtime_r(&shifted, &fields);
    return fields;
}

// Takes exactly `count` digits from the front.
std::optional<int> takeNumber(std::string_view& text, std::size_t count) {
    if (text.size() < count) return std::nullopt;
    int number = 0;
    for (char c : text.substr(0, count)) {
        if (c < '0' || c > '9') return std::nullopt;
        number = number * 10 + (c - '0');
    }
    text.remove_prefix(count);
    return number;
}

bool take(std::string_view& text, char wanted) {
    if (!text.starts_with(wanted)) return false;
    text.remove_prefix(1);
    return true;
}

std::size_t countDigits(std::string_view text) {
    std::size_t count = 0;
    while (count < text.size() && text[count] >= '0' && text[count] <= '9') count++;
    return count;
}

struct parsed {
    std::int64_t Seconds;
    std::int32_t Nanoseconds, Offset;
};

std::optional<std::int64_t> secondsOf(int year, int month, int day, int hour, int minute, int second) {
    std::chrono::year_month_day date{std::chrono::year(year), std::chrono::month(static_cast<unsigned>(month)),
                                     std::chrono::day(static_cast<unsigned>(day))};
    if (!date.ok() || hour > 23 || minute > 59 || second > 59) return std::nullopt;
    auto days = std::chrono::sys_days(date).time_since_epoch().count();
    return std::int64_t(days) * 86400 + hour * 3600 + minute * 60 + second;
}

std::optional<parsed> parseRfc3339(std::string_view text) {
    constexpr std::size_t withoutFraction = 19;  // "2006-01-02T15:04:05"
    if (text.size() <= withoutFraction) return std::nullopt;
    bool valid = text[4] == '-' && text[7] == '-' && (text[10] == 'T' || text[10] == 't') && text[13] == ':' &&
                 text[16] == ':';
    auto number = [&](std::size_t at, std::size_t count) {
        int value = 0;
        for (char c : text.substr(at, count)) {
            valid = valid && c >= '0' && c <= '9';
            value = value * 10 + (c - '0');
        }
        return value;
    };
    auto local =
        secondsOf(number(0, 4), number(5, 2), number(8, 2), number(11, 2), number(14, 2), number(17, 2));
    text.remove_prefix(withoutFraction);

    std::int32_t nanoseconds = 0;
    if (take(text, '.')) {
        auto digits = countDigits(text);
        valid = valid && digits > 0;
        for (std::size_t i = 0; i < 9; i++) nanoseconds = nanoseconds * 10 + (i < digits ? text[i] - '0' : 0);
        text.remove_prefix(digits);
    }

    std::int32_t offset = 0;
    if (text != "Z" && text != "z") {
        if (text.size() != 6 || (text[0] != '+' && text[0] != '-') || text[3] != ':') return std::nullopt;
        auto hours = number(1, 2), minutes = number(4, 2);
        if (hours > 23 || minutes > 59) return std::nullopt;
        offset = (hours * 60 + minutes) * 60 * (text[0] == '-' ? -1 : 1);
    }
    if (!valid || !local) return std::nullopt;
    return parsed{*local - offset, nanoseconds, offset};
}

std::optional<std::int64_t> parseHttp(std::string_view text) {
    auto plain = text::ReplaceAll(text, "-", " ");
    auto words = text::Words(plain);
    if (words.size() == 5) words = {words[0], words[2], words[1], words[4], words[3], "GMT"};  // asctime's
    if (words.size() != 6) return std::nullopt;
    static constexpr std::string_view months = "JanFebMarAprMayJunJulAugSepOctNovDec";
    auto month = words[2].size() == 3 ? months.find(words[2]) : months.npos;
    auto day = text::Parse<unsigned short>(words[1]), year = text::Parse<unsigned short>(words[3]);
    auto clock = words[4];
    if (month == months.npos || month % 3 != 0 || !day || !year || clock.size() != 8) return std::nullopt;
    auto hour = takeNumber(clock, 2), minute = take(clock, ':') ? takeNumber(clock, 2) : std::nullopt,
         second = take(clock, ':') ? takeNumber(clock, 2) : std::nullopt;
    if (!hour || !minute || !second) return std::nullopt;
    if (words[3].size() == 2) *year += *year >= 69 ? 1900 : 2000;
    return secondsOf(*year, static_cast<int>(month / 3) + 1, *day, *hour, *minute, *second);
}

}  // namespace

Time Time::Now() {
    std::timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return Unix(now.tv_sec, now.tv_nsec);
}

Time Time::Unix(std::int64_t seconds, std::int64_t nanoseconds) {
    auto carried = nanoseconds / billion, rest = nanoseconds % billion;
    if (rest < 0) {
        carried--;
        rest += billion;
    }
    Time time;
    time.seconds = seconds + carried;
    time.nanoseconds = static_cast<std::int32_t>(rest);
    return time;
}

Result<Time> Time::Parse(std::string_view rfc3339) {
    auto found = parseRfc3339(rfc3339);
    if (!found)
        return Error(fmt::format("{} is not a time like \"2006-01-02T15:04:05Z\"", text::Quote(rfc3339)));
    Time time;
    time.seconds = found->Seconds;
    time.nanoseconds = found->Nanoseconds;
    time.offset = found->Offset;
    return time;
}

Result<Time> Time::ParseHttp(std::string_view text) {
    auto found = parseHttp(text);
    if (!found) return Error(text::Quote(text) + " is not a time like \"Sun, 06 Nov 1994 08:49:37 GMT\"");
    return Unix(*found);
}

Time Time::Local() const {
    std::time_t instant = seconds;
    std::tm fields{};
    localtime_r(&instant, &fields);
    Time time = *this;
    time.offset = static_cast<std::int32_t>(fields.tm_gmtoff);
    return time;
}

Time Time::Utc() const {
    Time time = *this;
    time.offset = 0;
    return time;
}

// By hand, since every frame of a streamed answer carries a time; gmtime_r takes a lock of the whole process.
void Time::AppendTo(std::string& out) const {
    std::chrono::sys_seconds local(std::chrono::seconds(seconds + offset));
    auto day = std::chrono::floor<std::chrono::days>(local);
    std::chrono::year_month_day date(day);
    std::chrono::hh_mm_ss clock(local - day);

    char buffer[40];
    char* at = buffer;
    auto append = [&](char before, std::int64_t value, int digits) {
        if (before) *at++ = before;
        for (int i = digits; i-- > 0; value /= 10) at[i] = static_cast<char>('0' + value % 10);
        at += digits;
    };
    append(0, int(date.year()), 4);
    append('-', unsigned(date.month()), 2);
    append('-', unsigned(date.day()), 2);
    append('T', clock.hours().count(), 2);
    append(':', clock.minutes().count(), 2);
    append(':', clock.seconds().count(), 2);
    if (nanoseconds > 0) {
        append('.', nanoseconds, 9);
        while (at[-1] == '0') at--;
    }
    auto minutes = offset / 60;
    if (minutes == 0) {
        *at++ = 'Z';
    } else {
        append(minutes < 0 ? '-' : '+', std::abs(minutes) / 60, 2);
        append(':', std::abs(minutes) % 60, 2);
    }
    out.append(buffer, at);
}

std::string Time::Text() const {
    std::string text;
    AppendTo(text);
    return text;
}

std::string Time::Format(const char* format) const {
    auto fields = fieldsOf(seconds, offset);
    fields.tm_gmtoff = offset;
    // Only this machine's own zone has a name.
    std::time_t instant = seconds;
    std::tm local{};
    localtime_r(&instant, &local);
    if (offset != 0) fields.tm_zone = local.tm_gmtoff == offset ? local.tm_zone : "";

    // With a mark at its end an empty result can be told from a buffer that is too small.
    auto marked = std::string(format) + ".";
    std::string out(marked.size() + 64, '\0');
    for (;;) {
        if (auto size = std::strftime(out.data(), out.size(), marked.c_str(), &fields)) {
            out.resize(size - 1);
            return out;
        }
        out.resize(out.size() * 2);
    }
}

std::chrono::nanoseconds operator-(const Time& a, const Time& b) {
    auto distance = __int128(a.seconds - b.seconds) * billion + (a.nanoseconds - b.nanoseconds);
    return std::chrono::nanoseconds(
        static_cast<std::int64_t>(std::clamp<__int128>(distance, INT64_MIN, INT64_MAX)));
}

Time operator+(const Time& a, std::chrono::nanoseconds b) {
    auto sum = Time::Unix(a.seconds + b.count() / billion, a.nanoseconds + b.count() % billion);
    sum.offset = a.offset;
    return sum;
}

std::string DurationText(std::chrono::nanoseconds duration) {
    auto count = duration.count();
    if (count == 0) return "0s";
    // Unsigned, because the smallest duration has no positive counterpart.
    auto size = count < 0 ? 0 - static_cast<std::uint64_t>(count) : static_cast<std::uint64_t>(count);
    std::string out = count < 0 ? "-" : "";
    auto append = [&](std::uint64_t amount, std::uint64_t unit, std::size_t digits, std::string_view name) {
        out += std::to_string(amount / unit);
        auto fraction = fmt::format("{:0{}}", amount % unit, digits);
        if (amount % unit != 0) out.append(".").append(significant(fraction));
        out += name;
    };
    if (size < 1000) {
        append(size, 1, 1, "ns");
    } else if (size < 1'000'000) {
        append(size, 1000, 3, "µs");
    } else if (size < billion) {
        append(size, 1'000'000, 6, "ms");
    } else {
        auto minutes = size / (60 * billion);
        if (minutes >= 60) out += fmt::format("{}h", minutes / 60);
        if (minutes > 0) out += fmt::format("{}m", minutes % 60);
        append(size % (60 * billion), billion, 9, "s");
    }
    return out;
}

Result<std::chrono::nanoseconds> ParseDuration(std::string_view text) {
    static constexpr std::pair<std::string_view, std::int64_t> units[] = {
        {"ns", 1},         {"us", 1000},   {"µs", 1000},        {"μs", 1000},
        {"ms", 1'000'000}, {"s", billion}, {"m", 60 * billion}, {"h", 3600 * billion},
    };
    auto invalid = [&] { return Error("invalid duration " + text::Quote(text)); };

    auto rest = text;
    bool negative = rest.starts_with('-');
    if (!take(rest, '-')) take(rest, '+');
    if (rest == "0") return std::chrono::nanoseconds(0);
    if (rest.empty()) return invalid();

    __int128 total = 0;
    while (!rest.empty()) {
        auto digits = countDigits(rest);
        auto whole = digits > 0 ? text::Parse<std::int64_t>(rest.substr(0, digits)) : 0;
        rest.remove_prefix(digits);
        std::string_view fraction;
        if (take(rest, '.')) {
            fraction = rest.substr(0, countDigits(rest));
            rest.remove_prefix(fraction.size());
        }
        if (!whole || digits + fraction.size() == 0) return invalid();

        auto name = rest.substr(0, rest.find_first_of(".0123456789"));
        auto unit = std::ranges::find(units, name, &std::pair<std::string_view, std::int64_t>::first);
        if (name.empty()) return Error("missing unit in duration " + text::Quote(text));
        if (unit == std::end(units))
            return Error(fmt::format("unknown unit {} in duration {}", text::Quote(name), text::Quote(text)));
        rest.remove_prefix(name.size());

        total += __int128(*whole) * unit->second;
        __int128 part = 0, parts = 1;
        for (char c : fraction.substr(0, 15)) {  // a unit has fewer nanoseconds than that
            part = part * 10 + (c - '0');
            parts *= 10;
        }
        total += part * unit->second / parts;
        if (total > __int128(INT64_MAX) + (negative ? 1 : 0)) return invalid();
    }
    return std::chrono::nanoseconds(static_cast<std::int64_t>(negative ? -total : total));
}

}  // namespace base
