import { addresses } from "@/lib/addresses";

const LOOPBACK = ["localhost", "127.0.0.1", "[::1]"];
const SIGN_IN_HOSTS = [
  new URL(addresses.webConsole).hostname,
  new URL(addresses.publicApi).hostname,
  "accounts.google.com",
  "login.microsoftonline.com",
  "login.live.com",
  "appleid.apple.com",
];

/** Whether a link opens in the task's browser. Signing in belongs in the person's own. */
export function opensInTask(address: string, ownOrigin: string): boolean {
  if (!URL.canParse(address)) return false;
  const { protocol, hostname, origin, pathname } = new URL(address);
  if (!/^https?:$/.test(protocol) || LOOPBACK.includes(hostname) || origin === ownOrigin) return false;
  if (SIGN_IN_HOSTS.some((host) => hostname === host || hostname.endsWith(`.${host}`))) return false;
  return !/(^|\.)auth\./.test(hostname) && !/\/(oauth2?|login|signin)\b/i.test(pathname);
}
