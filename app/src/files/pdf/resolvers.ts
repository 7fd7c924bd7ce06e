// pdf.js needs Promise.withResolvers, which came only with Safari 17.4. Imported for this effect, before the library.
const promises = Promise as { withResolvers?: unknown };

promises.withResolvers ??= () => {
  const settlers = {};
  const promise = new Promise((resolve, reject) => Object.assign(settlers, { resolve, reject }));
  return { promise, ...settlers };
};

export {};
