// In the page's own world. The browser would deny a request for the position at once and tell nobody: this holds
// it until the person has answered. It grants nothing; a page that gets around it is denied.
(() => {
  const ask = globalThis.kovoAskLocation;
  delete globalThis.kovoAskLocation;
  if (!globalThis.Geolocation || !isSecureContext) return;
  const { getCurrentPosition, watchPosition, clearWatch } = Geolocation.prototype;

  let answered = null;
  const untilAnswered = () =>
    (answered ??= new Promise((resolve) => {
      addEventListener("kovo-location-answered", resolve, { once: true });
      ask("");
    }));

  const watches = new Map(); // our numbers, to the browser's once it has given one
  let lastWatch = 0;
  Object.assign(Geolocation.prototype, {
    getCurrentPosition(...given) {
      untilAnswered().then(() => getCurrentPosition.apply(this, given));
    },
    watchPosition(...given) {
      const id = ++lastWatch;
      watches.set(id, 0);
      untilAnswered().then(() => watches.has(id) && watches.set(id, watchPosition.apply(this, given)));
      return id;
    },
    clearWatch(id) {
      clearWatch.call(this, watches.get(id) ?? 0);
      watches.delete(id);
    },
  });
})();
