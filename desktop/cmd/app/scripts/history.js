// The window stays with this document: no key reloads it, and going back never leaves it.
document.addEventListener("keydown", (event) => {
  if ((event.metaKey || event.ctrlKey) && event.key === "r") event.preventDefault();
});

// With its query and the router's state: the page keeps what it shows in both.
const stay = () => history.pushState(history.state, "", location.href);
addEventListener("popstate", (event) => {
  event.preventDefault();
  stay();
});
addEventListener("load", stay);
