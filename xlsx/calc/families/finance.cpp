/*
 * Computes loan, savings and cash flow figures for spreadsheet formulas. A handler reads its
 * arguments from the Call by position and returns a number or a Fault. Loan handlers mostly build
 * on terms, directly or through plan, which splits payments into interest and principal. Rates
 * with no closed formula come from solve, which receives the balance as a function of the rate.
 * The table at the end ties formula names to handlers.
 */
#include <cmath>

#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// All of a loan's figures follow from: present × Growth + payment × Annuity + future = 0.
struct terms {
    // At rate 0 the fraction would be 0 / 0, so the annuity is then the plain count of payments.
    // At 10% over 2 periods Growth is 1.21 and Annuity 2.1, or 2.31 in advance, as each payment
    // then earns one period more.
    terms(double rate, double periods, bool inAdvance)
        : Growth(std::pow(1 + rate, periods)),
          Annuity(rate == 0 ? periods : (Growth - 1) / rate * (inAdvance ? 1 + rate : 1)) {}
    // Fits only functions that take rate, periods and timing at positions 0, 1 and 4.
    explicit terms(Call& c) : terms(c.Number(0), c.Number(1), c.Bool(4)) {}

    double Growth, Annuity;
};

Operand payment(Call& c) {
    const terms loan(c);
    return -(c.Number(2) * loan.Growth + c.Number(3)) / loan.Annuity;
}

Operand presentValue(Call& c) {
    const terms loan(c);
    return -(c.Number(2) * loan.Annuity + c.Number(3)) / loan.Growth;
}

Operand futureValue(Call& c) {
    const terms loan(c);
    return -(c.Number(2) * loan.Annuity + c.Number(3) * loan.Growth);
}

// The first flow comes after one period.
double discounted(const std::vector<double>& flows, double rate) {
    double worth = 0;
    // Going from the last flow to the first needs no powers: 110 and 121 at 10% give 121 / 1.1 =
    // 110, then (110 + 110) / 1.1 = 200.
    for (const auto flow : flows | std::views::reverse) worth = (worth + flow) / (1 + rate);
    return worth;
}

// The rate at which `balance` is 0, by Newton's method: from the guess, and failing that from other starts.
Value solve(double guess, const std::function<double(double)>& balance) {
    constexpr double nudge = 1e-6;
    for (auto rate : {guess, 0.01, -0.1, -0.6, 1.0}) {
        for (int round = 0; round < 200 && std::isfinite(rate); round++) {
            // The slope is measured between rate - nudge and rate + nudge, so callers need not
            // supply a derivative.
            const auto step = balance(rate) * 2 * nudge / (balance(rate + nudge) - balance(rate - nudge));
            if (std::abs(step) < 1e-11) return rate - step;
            // A step goes down at most halfway to -1, from 0.1 to -0.45 for example, so a rate
            // above -1 stays above it. A NaN step makes the rate NaN, which ends the rounds and
            // moves on to the next start.
            rate = std::max(rate - step, (rate - 1) / 2);
        }
    }
    return Fault::Number;
}

Operand internalRate(Call& c) {
    const auto flows = c.Numbers(0, 1);
    // Flows of a single sign cannot cancel out at any rate above -1. The test for empty must come
    // first, as the minimum of an empty range is undefined.
    if (flows.empty() || std::ranges::min(flows) >= 0 || std::ranges::max(flows) <= 0) return Fault::Number;
    // The factor 1 + rate undoes one discounting, so that the first flow counts as paid today.
    return solve(c.Has(1) ? c.Number(1) : 0.1,
                 [&](double rate) { return discounted(flows, rate) * (1 + rate); });
}

Operand loanRate(Call& c) {
    const auto periods = c.Number(0), each = c.Number(1), present = c.Number(2), future = c.Number(3);
    const bool inAdvance = c.Bool(4);
    if (periods <= 0) return Fault::Number;
    return solve(c.Has(5) ? c.Number(5) : 0.1, [&](double rate) {
        const terms loan(rate, periods, inAdvance);
        return present * loan.Growth + each * loan.Annuity + future;
    });
}

// Of one loan or saving plan, by the order of the arguments that its functions share.
struct plan {
    double Rate, Periods, Present, Future = 0;
    bool InAdvance = false;

    double Payment() const {
        const terms loan(Rate, Periods, InAdvance);
        return -(Present * loan.Growth + Future) / loan.Annuity;
    }
    // The sign is opposite to that of Present: a loan of 1000 gives -1000 after 0 periods, so its
    // interest comes out negative, like its payments.
    double BalanceAfter(double periods) const {
        const terms loan(Rate, periods, InAdvance);
        return -(Payment() * loan.Annuity + Present * loan.Growth);
    }
    // A payment at the start of the first period holds no interest yet.
    double Interest(double period) const {
        if (!InAdvance) return BalanceAfter(period - 1) * Rate;
        // Interest is due on what the previous payment left. For 1000 at 10% over 2 periods in
        // advance the payment is -523.81, so period 2 bears (-1000 + 523.81) * 0.1 = -47.62.
        return period == 1 ? 0 : (BalanceAfter(period - 2) - Payment()) * Rate;
    }
};

template <bool Principal>
Operand partOfPayment(Call& c) {
    const plan loan{c.Number(0), c.Number(2), c.Number(3), c.Number(4), c.Bool(5)};
    const auto period = c.Number(1);
    // The upper bound admits a last, broken period: with 2.5 periods, period 3 still passes.
    if (period < 1 || period >= loan.Periods + 1) return Fault::Number;
    return Principal ? loan.Payment() - loan.Interest(period) : loan.Interest(period);
}

template <bool Principal>
Operand partOfPayments(Call& c) {
    const plan loan{c.Number(0), c.Number(1), c.Number(2), 0, c.Bool(5)};
    const int first = c.Whole(3), last = c.Whole(4);
    if (loan.Rate <= 0 || loan.Present <= 0 || first < 1 || last < first || last > loan.Periods)
        return Fault::Number;
    double total = 0;
    for (int period = first; period <= last && c.In.GoesOn(); period++)
        total += Principal ? loan.Payment() - loan.Interest(period) : loan.Interest(period);
    return total;
}

Operand numberOfPeriods(Call& c) {
    const auto rate = c.Number(0), each = c.Number(1) * (c.Bool(4) ? 1 + rate : 1), present = c.Number(2),
               future = c.Number(3);
    if (rate == 0) return -(present + future) / each;
    // This is the loan equation solved for Growth, then for its exponent. With rate 0.1, payment
    // -1100 and present 1000 the quotient is -1100 / -1000 = 1.1, which is 1 period.
    return std::log((each - future * rate) / (each + present * rate)) / std::log1p(rate);
}

// Worth on the first of those days.
double discountedByDay(const std::vector<double>& flows, const std::vector<double>& days, double rate) {
    double worth = 0;
    // Needs a day for each flow. Times of day are cut off, and a flow 365 days after the first is
    // discounted by exactly one 1 + rate.
    for (std::size_t at = 0; at < flows.size(); at++)
        worth += flows[at] / std::pow(1 + rate, (std::floor(days[at]) - std::floor(days[0])) / 365);
    return worth;
}

Operand datedWorth(Call& c) {
    const auto flows = c.Numbers(1, 2), days = c.Numbers(2, 3);
    // At -1 or below, the base of the power would be zero or negative.
    if (flows.empty() || flows.size() != days.size() || c.Number(0) <= -1) return Fault::Number;
    return discountedByDay(flows, days, c.Number(0));
}

Operand datedRate(Call& c) {
    const auto flows = c.Numbers(0, 1), days = c.Numbers(1, 2);
    if (flows.size() < 2 || flows.size() != days.size() || std::ranges::min(flows) >= 0 ||
        std::ranges::max(flows) <= 0)
        return Fault::Number;
    return solve(c.Has(2) ? c.Number(2) : 0.1, [&](double rate) { return discountedByDay(flows, days, rate); });
}

Operand straightLine(Call& c) {
    if (c.Number(2) == 0) return Fault::DivideByZero;
    return (c.Number(0) - c.Number(1)) / c.Number(2);
}

constexpr Function functions[] = {
    {"CUMIPMT", 6, 6, "v", partOfPayments<false>},
    {"CUMPRINC", 6, 6, "v", partOfPayments<true>},
    {"FV", 3, 5, "v", futureValue},
    {"IPMT", 4, 6, "v", partOfPayment<false>},
    {"IRR", 1, 2, "av", internalRate},
    {"NPER", 3, 5, "v", numberOfPeriods},
    {"NPV", 2, Many, "vr", [](Call& c) -> Operand { return discounted(c.Numbers(1, c.Count()), c.Number(0)); }},
    {"PMT", 3, 5, "v", payment},
    {"PPMT", 4, 6, "v", partOfPayment<true>},
    {"PV", 3, 5, "v", presentValue},
    {"RATE", 3, 6, "v", loanRate},
    {"SLN", 3, 3, "v", straightLine},
    {"XIRR", 2, 3, "aav", datedRate},
    {"XNPV", 3, 3, "vaa", datedWorth},
};

}  // namespace

std::span<const Function> FinanceFunctions() { return functions; }

}  // namespace xlsx
