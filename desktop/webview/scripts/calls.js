// The page's end of the bound functions.
const waiting = new Map();
let lastId = 0;

Object.defineProperty(window, "__kovowenlo", {
  value: {
    call: (name, values) =>
      new Promise((resolve, reject) => {
        const id = ++lastId;
        const detail = JSON.stringify({ id, name, values });
        waiting.set(id, { resolve, reject });
        document.dispatchEvent(new CustomEvent("kovowenlo-call", { detail }));
      }),
    settle(id, how, value) {
      waiting.get(id)?.[how](value);
      waiting.delete(id);
    },
  },
});

// The web view opens no window without a press, since a frame could ask for it; the page itself may.
window.open = (address) => {
  document.dispatchEvent(new CustomEvent("kovowenlo-open", { detail: new URL(address, document.baseURI).href }));
  return null;
};
