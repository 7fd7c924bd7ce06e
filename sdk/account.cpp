/*
 * Reads and writes the account's ID as JSON text, and answers questions about reporting from a
 * policy that may be absent.
 */
#include "sdk/account.h"

#include "base/random.h"
#include "base/text.h"

namespace sdk {

bool ReadJson(json::Reader& in, Uuid& out) {
    // Null is no error and leaves `out` as it was.
    if (in.Null()) return true;
    std::string text;
    if (!in.Read(text)) return false;
    if (!base::IsUuid(text)) return in.Fail("invalid UUID: " + text::Quote(text));
    out.Text = text::Lower(text);
    return true;
}

void WriteJson(json::Writer& out, const Uuid& value) { out.Write(std::string_view(value.Text)); }

bool Refused(const std::optional<TelemetryPolicy>& policy) { return policy && policy->Blocked; }

bool ReportingRequired(const std::optional<TelemetryPolicy>& policy) {
    if (!policy) return true;
    // When Required is set, only Enabled false together with CanDisable true gives no.
    return policy->Required && (policy->Enabled || !policy->CanDisable);
}

bool MayDisable(const std::optional<TelemetryPolicy>& policy) { return policy && policy->CanDisable; }

}  // namespace sdk
