// The account's workspaces, to one of which all usage is billed.
#pragma once
#include "desktop/ui/account/service.h"
#include "desktop/ui/settings/settings.h"

namespace ui {

// Read from the service's answer, then completed and sent to the page with the same keys.
struct WorkspacesResponse {
    std::int64_t Page = 0;
    std::int64_t PerPage = 0;
    // GetWorkspaces overwrites this and SelectedName with the stored selection, whatever the
    // service sent. Both are empty when nothing is selected.
    std::string SelectedID;
    std::string SelectedName;
    // Stays true in this type; someone signed out gets a SignedOutResponse in its place.
    bool SignedIn = true;
    std::int64_t Total = 0;
    std::vector<json::Object> Workspaces;  // as the service describes them
};
constexpr auto JsonFields(const WorkspacesResponse&) {
    return json::Fields{
        json::Field("page", &WorkspacesResponse::Page),
        json::Field("per_page", &WorkspacesResponse::PerPage),
        json::Field("selected_workspace_id", &WorkspacesResponse::SelectedID),
        json::Field("selected_workspace_name", &WorkspacesResponse::SelectedName),
        json::Field("signed_in", &WorkspacesResponse::SignedIn),
        json::Field("total", &WorkspacesResponse::Total),
        json::Field("workspaces", &WorkspacesResponse::Workspaces),
    };
}

// Both what the page sends and what goes on to the service, so a field added here travels the
// whole way.
struct WorkspaceRequest {
    std::string Name;
    std::string Description;
};
constexpr auto JsonFields(const WorkspaceRequest&) {
    return json::Fields{
        json::Field("name", &WorkspaceRequest::Name),
        json::Field("description", &WorkspaceRequest::Description),
    };
}

// The part of the service's answer that is kept, and also the page's answer. An empty ID counts as
// a failure, since there would be nothing to select.
struct CreatedWorkspace {
    std::string ID;
    std::string Name;
};
constexpr auto JsonFields(const CreatedWorkspace&) {
    return json::Fields{json::Field("id", &CreatedWorkspace::ID), json::Field("name", &CreatedWorkspace::Name)};
}

// Safe to use from several threads.
class CloudWorkspaces {
public:
    // Keeps references only, so the service, store and settings must outlive this object.
    CloudWorkspaces(const AccountService& service, store::Store& store, Settings& settings)
        : service(service), store(store), settings(settings) {}

    base::Result<> GetWorkspaces(Call& call);
    // Succeeds even when the selection could not be saved.
    base::Result<> CreateWorkspace(Call& call);  // and selects it

private:
    const AccountService& service;
    store::Store& store;
    Settings& settings;
};

}  // namespace ui
