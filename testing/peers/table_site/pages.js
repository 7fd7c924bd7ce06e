// The site's pages.

const safe = (text = "") => text.replace(/[&<>"]/g, (character) => `&#${character.codePointAt(0)};`);
const style = (file) => `<link rel="stylesheet" href="/widgets/${file}">`;
const script = (file) => `<script src="/widgets/${file}"></script>`;
const component = (name) =>
  `<script type="module" src="/widgets/@shoelace-style/shoelace/cdn/components/${name}/${name}.js"></script>`;
const carried = (values) =>
  Object.entries(values)
    .map(([name, value]) => `<input type="hidden" name="${safe(name)}" value="${safe(value)}">`)
    .join("");

const page = (title, body) => `<!doctype html>
<html lang="en"><meta charset="utf-8"><title>${title} · Tavola</title>
<style>
  body { font: 16px system-ui; max-width: 34rem; margin: 2rem auto }
  label, sl-input, sl-checkbox { display: block; margin: 1rem 0 .25rem }
  button { margin: 1rem; padding: .5rem 1rem }
</style>
<main><h1>${title}</h1>${body}</main>`;

const consentWall = `${style("vanilla-cookieconsent/dist/cookieconsent.css")}
${script("vanilla-cookieconsent/dist/cookieconsent.umd.js")}
<script>
  const consentModal = { title: "We use cookies", description: "Some of them follow you around.",
                         acceptAllBtn: "Accept all", acceptNecessaryBtn: "Reject all" };
  CookieConsent.run({ hideFromBots: false, disablePageInteraction: true,
                      categories: { necessary: { enabled: true, readOnly: true }, analytics: {} },
                      language: { default: "en", translations: { en: { consentModal } } } });
</script>`;

// The calendar opens at January 2030, whatever day it is.
export const search = (label) =>
  page(
    "Book a table",
    `${style("flatpickr/dist/flatpickr.css")}${script("flatpickr/dist/flatpickr.js")}
    ${style("tom-select/dist/css/tom-select.css")}${script("tom-select/dist/js/tom-select.complete.js")}
    <form action="/tables">
      <label for="day">Date</label><input id="day" name="day">
      <label for="place">Restaurant</label>
      <select id="place" name="place">
        <option value="">Choose one<option>Harbour House<option>Garden Room<option>Old Mill
      </select>
      <label for="party">Party</label>
      <select id="party" name="party"><option>2 people<option>4 people<option>6 people</select>
      <button>${safe(label)}</button>
    </form>
    <script>
      flatpickr("#day", { now: new Date(2030, 0, 1), minDate: "2030-01-01" });
      new TomSelect("#place");
    </script>${consentWall}`,
  );

export function tables(search) {
  const offer = (time) =>
    `<li><form action="/details">${carried({ ...search, time })}${time}, deposit €20 <button>Reserve</button></form>`;
  return page("Free tables", `<p>${safe(search.place)}</p><ul>${["12:30", "19:00", "20:30"].map(offer).join("")}</ul>`);
}

export const details = (table) =>
  page(
    "Your details",
    `${style("@shoelace-style/shoelace/cdn/themes/light.css")}${component("input")}${component("checkbox")}
    ${script("imask/dist/imask.js")}
    <form method="post" action="/details">${carried(table)}
      <sl-input name="full_name" label="Full name" required></sl-input>
      <sl-input name="email" label="Email" required></sl-input>
      <label for="phone">Phone</label><input id="phone" name="phone" required>
      <sl-checkbox name="rules" required>I agree to the house rules</sl-checkbox>
      <button>Continue to payment</button>
    </form>
    <script>IMask(document.getElementById("phone"), { mask: "000 000 0000" })</script>`,
  );

export const payment = () =>
  page(
    "Payment",
    `<p>Booking reference: TV7K42</p><p>Total €20</p>
    <form method="post">
      <label for="card">Card number</label><input id="card" autocomplete="cc-number"><button>Pay now</button>
    </form>`,
  );

export const confirmed = (booking) =>
  page(
    "Your booking is confirmed",
    `<p>Booking reference: TV7K42</p><p>Guest: ${safe(booking.full_name)}</p>
    <p>${safe(booking.place)}, ${safe(booking.day)}, ${safe(booking.time)}</p><p>Amount paid: €20</p>
    <p><a href="/payment">Your itinerary</a> <a href="/ticket">Download the e-ticket</a></p>`,
  );
