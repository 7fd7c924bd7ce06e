// A restaurant's booking site, made of other people's widgets: a consent wall, a drawn calendar and select, a
// masked field, web components. "/" leads through /tables, /details and /payment to /confirmed.
//
// For tests: GET /test/state tells what it was sent, and POST /test/label renames the first page's button.
import { readFile } from "node:fs/promises";
import http from "node:http";

import * as pages from "./pages.js";

const widgets = new URL("../node_modules/", import.meta.url);
const types = { js: "text/javascript", css: "text/css" };

async function bodyOf(request) {
  let body = "";
  for await (const piece of request) body += piece;
  return body;
}

// Not listening yet: `tableSite().listen(0, "127.0.0.1")`.
export function tableSite() {
  const state = { bookings: [], payments: 0 };
  let label = "Show me the free tables";

  const page = (html) => [200, { "content-type": "text/html; charset=utf-8" }, html];
  const onTo = (path) => [303, { location: path }];
  const routes = {
    "GET /": () => page(pages.search(label)),
    "GET /tables": (query) => page(pages.tables(query)),
    "GET /details": (query) => page(pages.details(query)),
    "POST /details": (form, request) => {
      const tracked = /"categories":\[[^\]]*analytics/.test(decodeURIComponent(request.headers.cookie ?? ""));
      state.bookings.push({ ...form, tracked });
      return onTo("/payment");
    },
    "GET /payment": () => page(pages.payment()),
    "POST /payment": () => {
      state.payments++;
      return onTo("/confirmed");
    },
    "GET /confirmed": () => page(pages.confirmed(state.bookings.at(-1) ?? {})),
    "GET /ticket": () => [200, { "content-type": "application/pdf" }, "%PDF-1.4 a table\n"],
    "GET /test/state": () => [200, { "content-type": "application/json" }, JSON.stringify(state)],
    "POST /test/label": (form) => {
      label = form.label;
      return [204];
    },
  };

  async function answer(request) {
    const { pathname, search } = new URL(request.url, "http://site");
    const [, file, kind] = /^\/widgets\/([\w@][\w@./-]*\.(js|css))$/.exec(pathname) ?? [];
    if (file) return [200, { "content-type": types[kind] }, await readFile(new URL(file, widgets))];
    const values = new URLSearchParams(request.method === "POST" ? await bodyOf(request) : search);
    return routes[`${request.method} ${pathname}`]?.(Object.fromEntries(values), request) ?? [404];
  }

  return http.createServer(async (request, response) => {
    const [status, headers, body] = await answer(request).catch((error) => [500, {}, String(error)]);
    response.writeHead(status, headers).end(body);
  });
}
