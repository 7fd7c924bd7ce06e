const steps = { "+": "zoomIn", "=": "zoomIn", "-": "zoomOut", 0: "zoomReset" };
const fixedPages = ["/onboarding", "/connect"];

addEventListener(
  "keydown",
  (event) => {
    if (!event.metaKey && !event.ctrlKey) return;
    const step = steps[event.key];
    if (fixedPages.includes(location.pathname)) {
      if (!step && event.key !== "_" && event.code !== "NumpadAdd" && event.code !== "NumpadSubtract") return;
      event.preventDefault();
      event.stopImmediatePropagation();
    } else if (step) {
      event.preventDefault();
      window[step]?.();
    }
  },
  true,
);
