// Finds the handler for a request by its exact method and path.
#pragma once
#include <map>
#include <string>
#include <vector>

#include "net/server/server.h"

namespace net {

// Itself a Handler. Build it whole before it serves; it is not changed afterwards.
class Router {
public:
    Router();

    // Around every handler that is registered after it, and around NotFound and the 405 answer; the first is
    // the outermost.
    void Use(Layer layer);
    void Handle(std::string method, std::string path, Handler handler);
    void NotFound(Handler handler);  // else: 404 "404 page not found"

    // A path known for other methods only: 405 "405 method not allowed". A path that differs from a route
    // of its method by a trailing slash only is redirected there (301 for GET, 307 for others), without
    // passing the layers.
    void operator()(Request& request, ResponseWriter& writer) const;

private:
    const Handler* find(const std::string& method, const std::string& path) const;
    void wrapErrors();

    std::map<std::string, std::map<std::string, Handler>> routes;  // by path, then method
    std::vector<Layer> layers;
    Handler unknown;               // as given
    Handler notFound, notAllowed;  // within the layers
};

}  // namespace net
