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
