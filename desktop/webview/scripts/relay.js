// Runs in a script world of its own, the only one that can reach the application: every frame could reach a message
// handler of the page's world.
const send = (message) => webkit.messageHandlers.external.postMessage(message);

document.addEventListener("kovowenlo-call", (event) => send(String(event.detail)));
document.addEventListener("kovowenlo-open", (event) => send(JSON.stringify({ opened: String(event.detail) })));

// Here, because the web view does not tell in which frame a link was clicked.
addEventListener("click", (event) => {
  const link = event.composedPath().find((element) => element.matches?.("a[href]"));
  if (!link || event.defaultPrevented || link.hasAttribute("download")) return;
  const written = link.getAttribute("href");
  if (written.startsWith("#")) return;
  event.preventDefault();
  const { href } = new URL(written, document.baseURI);
  // What a frame opens asks the person first.
  send(JSON.stringify(link.getAttribute("target") === "_blank" ? { opened: href } : { link: href }));
});
