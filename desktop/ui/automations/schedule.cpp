#include "desktop/ui/automations/schedule.h"

#include <fmt/format.h>

#include <algorithm>
#include <bitset>
#include <ctime>

#include "base/text.h"

namespace ui {
namespace {

using namespace std::chrono;

using weekdays = std::bitset<7>;  // from Sunday on
constexpr std::string_view dayNames[] = {"Sunday",   "Monday", "Tuesday", "Wednesday",
                                         "Thursday", "Friday", "Saturday"};
constexpr weekdays everyDay = 0b1111111, mondayToFriday = 0b0111110;

constexpr minutes inTime{10};  // while another run was going, say

struct timeOfDay {
    int Hour, Minute;
};

// A schedule as it was read. One of its ways to tell the time is set.
struct rule {
    std::string Summary;
    bool Recurring = true;
    std::optional<nanoseconds> After;
    std::optional<base::Time> At;
    timeOfDay Clock{};
    weekdays Days;
    int DayOfMonth = 0;
};
using maybeRule = std::optional<rule>;

std::optional<timeOfDay> parseClock(std::string_view text) {
    const auto parts = text::Cut(text::Trim(text), ":");
    if (!parts || parts->first.size() > 2 || parts->second.size() > 2) return std::nullopt;
    const int hour = text::Parse<int>(parts->first).value_or(-1),
              minute = text::Parse<int>(parts->second).value_or(-1);
    if (hour < 0 || hour > 23 || minute < 0 || minute > 59) return std::nullopt;
    return timeOfDay{hour, minute};
}

// None of them when one word is no day.
weekdays parseDayList(std::string_view text) {
    weekdays days;
    for (const auto word : text::Split(text, ",")) {
        const auto* day = std::ranges::find_if(dayNames, [word = text::Trim(word)](std::string_view name) {
            return text::EqualFold(word, name) || text::EqualFold(word, name.substr(0, 3));
        });
        if (day == std::end(dayNames)) return {};
        days.set(static_cast<std::size_t>(day - dayNames));
    }
    return days;
}

std::optional<nanoseconds> parseInterval(std::string_view text) {
    const auto duration = base::ParseDuration(text);
    return duration && *duration >= minutes(1) ? std::optional(*duration) : std::nullopt;
}

std::string plainDuration(nanoseconds duration) {
    const auto all = (duration_cast<seconds>(duration).count() + 30) / 60;
    std::vector<std::string> parts;
    if (all >= 60) parts.push_back(all < 120 ? "1 hour" : fmt::format("{} hours", all / 60));
    if (all % 60 > 0) parts.push_back(all % 60 == 1 ? "1 minute" : fmt::format("{} minutes", all % 60));
    return text::Join(parts, " ");
}

maybeRule after(std::string_view text, std::string_view words, bool recurring) {
    const auto interval = parseInterval(text);
    if (!interval) return std::nullopt;
    const auto summary = std::string(words) + plainDuration(*interval);
    return rule{.Summary = summary == "every 1 hour" ? "every hour" : summary,
                .Recurring = recurring,
                .After = interval};
}

maybeRule onDays(weekdays days, std::string_view words, std::string_view clock) {
    const auto time = parseClock(clock);
    if (!time || days.none()) return std::nullopt;
    return rule{
        .Summary = fmt::format("every {} at {}", words, text::Trim(clock)), .Clock = *time, .Days = days};
}

maybeRule readDays(std::string_view text) {
    text = text::Trim(text);
    const auto cut = text.find_last_of(" \t");
    if (cut == text.npos) return std::nullopt;
    const auto days = parseDayList(text.substr(0, cut));
    std::vector<std::string> names;
    for (std::size_t day = 1; day <= 7; day++)
        if (days[day % 7]) names.emplace_back(dayNames[day % 7]);
    return onDays(days, JoinWords(names), text.substr(cut));
}

maybeRule readWeekly(std::string_view text) {
    return text::Words(text).size() == 2 && !text.contains(',') ? readDays(text) : std::nullopt;
}

maybeRule readMonthly(std::string_view text) {
    const auto words = text::Words(text);
    if (words.size() != 2) return std::nullopt;
    const int day = text::Parse<int>(words[0]).value_or(0);
    const auto time = parseClock(words[1]);
    if (day < 1 || day > 31 || !time) return std::nullopt;
    return rule{.Summary = day < 29
                               ? fmt::format("on day {} of every month at {}", words[0], words[1])
                               : fmt::format("on day {} of every month at {} (the last day in shorter months)",
                                             day, words[1]),
                .Clock = *time,
                .DayOfMonth = day};
}

maybeRule readAt(std::string_view text) {
    const auto time = base::Time::Parse(text::Trim(text));
    if (!time) return std::nullopt;
    return rule{.Summary = "once, on " + time->Local().Format("%a %-d %b %Y at %H:%M"),
                .Recurring = false,
                .At = *time};
}

constexpr struct {
    std::string_view Prefix;
    maybeRule (*Read)(std::string_view rest);
    std::string_view Needs;
} forms[] = {
    {"@every ", [](std::string_view rest) { return after(text::Trim(rest), "every ", true); },
     R"(@every needs a duration of at least 1m, e.g. "@every 30m")"},
    {"@daily ", [](std::string_view rest) { return onDays(everyDay, "day", rest); },
     R"(@daily needs a local time, e.g. "@daily 06:30")"},
    {"@weekdays ",
     [](std::string_view rest) { return onDays(mondayToFriday, "weekday (Monday to Friday)", rest); },
     R"(@weekdays needs a local time, e.g. "@weekdays 09:00")"},
    {"@weekly ", readWeekly, R"(@weekly needs a day and a local time, e.g. "@weekly mon 09:00")"},
    {"@days ", readDays, R"(@days needs days and a local time, e.g. "@days mon,wed,fri 09:00")"},
    {"@monthly ", readMonthly,
     R"(@monthly needs a day from 1 to 31 and a local time, e.g. "@monthly 1 09:00")"},
    {"@at ", readAt, R"(@at needs an RFC3339 time, e.g. "@at 2026-08-28T09:00:00+02:00")"},
    {"@idle ",
     [](std::string_view rest) {
         return after(text::Trim(rest), "whenever the user has been away for ", true);
     },
     R"(@idle needs a duration of at least 1m, e.g. "@idle 2h")"},
    {"+", [](std::string_view rest) { return after(rest, "once, in ", false); },
     R"(a relative schedule needs a duration of at least 1m, e.g. "+45m")"},
};

base::Result<rule> readRule(std::string_view text) {
    text = text::Trim(text);
    if (text == "@manual") return rule{"only when the user chooses Run now"};
    if (text == "@webhook") return rule{"whenever its webhook URL is called"};
    if (text == "@folder")
        return rule{"after files in its folder are added or changed, at most every 5 minutes"};
    for (const auto& form : forms) {
        if (!text.starts_with(form.Prefix)) continue;
        if (auto read = form.Read(text.substr(form.Prefix.size()))) return *std::move(read);
        return base::Error(std::string(form.Needs));
    }
    return base::Error(fmt::format(
        R"(unrecognised schedule {}: use "@every 30m", "@daily 06:30", "@weekdays 09:00", )"
        R"("@weekly mon 09:00", "@days mon,wed,fri 09:00", "@monthly 1 09:00", "@at <RFC3339>" or "+45m")",
        text::Quote(text)));
}

year_month_day localDate(base::Time time) {
    const std::time_t instant = time.UnixSeconds();
    std::tm local{};
    ::tzset();
    ::localtime_r(&instant, &local);
    return year(local.tm_year + 1900) / (local.tm_mon + 1) / local.tm_mday;
}

// In the zone that it was written in.
year_month_day writtenDate(base::Time time) {
    const auto midnight = base::Time::Parse(time.Format("%Y-%m-%dT00:00:00Z")).value_or(time);
    return floor<days>(sys_seconds(seconds(midnight.UnixSeconds())));
}

// A time that the end of summer time repeats is its first: left to itself, mktime gives now one, now the other,
// and the automation would run twice. One that its beginning skips comes an hour later.
base::Time localTime(year_month_day date, timeOfDay clock) {
    std::time_t instant = 0;
    for (const int summer : {1, 0}) {
        std::tm local{.tm_min = clock.Minute,
                      .tm_hour = clock.Hour,
                      .tm_mday = static_cast<int>(unsigned(date.day())),
                      .tm_mon = static_cast<int>(unsigned(date.month())) - 1,
                      .tm_year = int(date.year()) - 1900,
                      .tm_isdst = summer};
        instant = std::mktime(&local);
        if (local.tm_isdst == summer && local.tm_hour == clock.Hour && local.tm_min == clock.Minute) break;
    }
    return base::Time::Unix(instant).Local();
}

base::Time nextClock(base::Time now, const rule& rule) {
    for (sys_days date = localDate(now);; date += days(1))
        if (const auto time = localTime(date, rule.Clock); time > now && rule.Days[weekday(date).c_encoding()])
            return time;
}

base::Time nextMonthly(base::Time now, const rule& rule) {
    const auto today = localDate(now);
    for (auto month = today.year() / today.month();; month += months(1)) {
        const auto date = month / std::min(day(static_cast<unsigned>(rule.DayOfMonth)), (month / last).day());
        if (const auto time = localTime(date, rule.Clock); time > now) return time;
    }
}

}  // namespace

std::string_view TriggerOf(std::string_view schedule) {
    schedule = text::Trim(schedule);
    for (const auto word : {trigger::Webhook, trigger::Folder, trigger::Manual})
        if (schedule.starts_with('@') && schedule.substr(1) == word) return word;
    return trigger::Schedule;
}

base::Result<std::string> TriggerSpec(std::string_view given, std::string_view schedule) {
    const auto word = text::Lower(text::Trim(given));
    schedule = text::Trim(schedule);
    if (word == trigger::Schedule && (schedule.empty() || TriggerOf(schedule) != trigger::Schedule))
        return base::Error(R"(a schedule trigger needs a time, for example "@daily 09:00")");
    if (word.empty() || word == trigger::Schedule) return std::string(schedule);
    const auto whole = "@" + word;
    if (TriggerOf(whole) == trigger::Schedule)
        return base::Error(R"(the trigger must be "schedule", "webhook", "folder" or "manual")");
    if (!schedule.empty() && schedule != whole)
        return base::Error(fmt::format("a {} trigger takes no schedule", word));
    return whole;
}

base::Result<NextRun> ParseSchedule(std::string_view schedule, base::Time now) {
    const auto rule = TRY(readRule(schedule));
    if (rule.At && *rule.At <= now) return base::Error("the @at time is in the past");
    NextRun next{.At = rule.At.value_or(base::Time()), .Recurring = rule.Recurring};
    if (rule.After) next.At = (now + *rule.After).Local();
    if (rule.Days.any()) next.At = nextClock(now, rule);
    if (rule.DayOfMonth > 0) next.At = nextMonthly(now, rule);
    return next;
}

base::Time PlannedAnew(std::string_view schedule, base::Time planned, base::Time lastRun, base::Time now) {
    const auto rule = readRule(schedule);
    if (planned <= now || !rule || !rule->Recurring || IdleTime(schedule)) return planned;
    const auto next = ParseSchedule(schedule, now);
    if (!next) return planned;
    if (rule->After) return std::min(planned, next->At);
    // After a journey eastwards its hour of that day may have passed here: then it is due, not left out.
    const auto here = localTime(writtenDate(planned), rule->Clock);
    if (here <= now) return here;
    // After one westwards it may have run on this day already. One in the future was told by a wrong clock.
    const auto day = localDate(next->At);
    const bool hasRun = lastRun <= now && writtenDate(lastRun) >= day && writtenDate(planned) > day;
    return hasRun ? ParseSchedule(schedule, next->At).value_or(*next).At : next->At;
}

std::optional<nanoseconds> IdleTime(std::string_view schedule) {
    const auto rule = readRule(schedule);
    return rule && schedule.starts_with("@idle ") ? rule->After : std::nullopt;
}

std::string LatenessNote(std::string_view schedule, base::Time due, base::Time now) {
    constexpr auto format = "%A, %-d %B, %H:%M";
    if (now - due < inTime) return "";
    auto last = due;  // of the times that this run stands for
    while (!IdleTime(schedule)) {
        const auto next = ParseSchedule(schedule, last);
        if (!next || !next->Recurring || next->At > now) break;
        last = next->At;
    }
    const auto passed =
        last == due
            ? ""
            : fmt::format(
                  " It also stands for the times after that, which were passed over, the last one on {}.",
                  last.Local().Format(format));
    return fmt::format(
        "\n\nThis run was due on {}, and begins only now, on {}.{} Where the instructions look back (\"what I "
        "did "
        "today\"), they mean {}; where they look ahead (\"today's appointments\"), they mean now. This holds "
        "for "
        "this run only: a later one is in time, unless it is told otherwise.",
        due.Local().Format(format), now.Local().Format(format), passed,
        last == due ? "the day on which it was due" : "each day on which it was due");
}

std::string ScheduleSummary(std::string_view schedule) {
    const auto rule = readRule(schedule);
    return rule ? rule->Summary : std::string(text::Trim(schedule));
}

std::string JoinWords(const std::vector<std::string>& words) {
    if (words.size() < 2) return text::Join(words, "");
    return text::Join({words.begin(), words.end() - 1}, ", ") + " and " + words.back();
}

}  // namespace ui
