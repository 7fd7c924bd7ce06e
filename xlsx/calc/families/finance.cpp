#include <cmath>

#include "xlsx/calc/functions.h"

namespace xlsx {
namespace {

// All of a loan's figures follow from: present × Growth + payment × Annuity + future = 0.
struct terms {
    terms(double rate, double periods, bool inAdvance)
        : Growth(std::pow(1 + rate, periods)),
          Annuity(rate == 0 ? periods : (Growth - 1) / rate * (inAdvance ? 1 + rate : 1)) {}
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
    for (const auto flow : flows | std::views::reverse) worth = (worth + flow) / (1 + rate);
    return worth;
}

// The rate at which `balance` is 0, by Newton's method: from the guess, and failing that from other starts.
Value solve(double guess, const std::function<double(double)>& balance) {
    constexpr double nudge = 1e-6;
    for (auto rate : {guess, 0.01, -0.1, -0.6, 1.0}) {
        for (int round = 0; round < 200 && std::isfinite(rate); round++) {
            const auto step = balance(rate) * 2 * nudge / (balance(rate + nudge) - balance(rate - nudge));
            if (std::abs(step) < 1e-11) return rate - step;
            rate = std::max(rate - step, (rate - 1) / 2);
        }
    }
    return Fault::Number;
}

Operand internalRate(Call& c) {
    const auto flows = c.Numbers(0, 1);
    if (flows.empty() || std::ranges::min(flows) >= 0 || std::ranges::max(flows) <= 0) return Fault::Number;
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

constexpr Function functions[] = {
    {"FV", 3, 5, "v", futureValue},
    {"IRR", 1, 2, "av", internalRate},
    {"NPV", 2, Many, "vr", [](Call& c) -> Operand { return discounted(c.Numbers(1, c.Count()), c.Number(0)); }},
    {"PMT", 3, 5, "v", payment},
    {"PV", 3, 5, "v", presentValue},
    {"RATE", 3, 6, "v", loanRate},
};

}  // namespace

std::span<const Function> FinanceFunctions() { return functions; }

}  // namespace xlsx
