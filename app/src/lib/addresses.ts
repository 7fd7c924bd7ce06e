// The maker's pages, as the page links to them. Who runs these services changes them here and in config/services.h.
const website = "https://orvanta.example";
const webConsole = "https://console.orvanta.example";

export const addresses = {
  website,
  terms: `${website}/terms`,
  privacy: `${website}/privacy`,
  download: `${website}/kovo-wenlo/download`,
  documentation: "https://docs.orvanta.example",
  publicApi: "https://api.orvanta.example/v1",
  webConsole,
  billing: `${webConsole}/billing`,
  analytics: `${webConsole}/analytics`,
  apiKeys: `${webConsole}/api-keys`,
};
