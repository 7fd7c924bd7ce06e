const THIS_COMPUTER = /^(localhost|127(\.\d+){3}|0\.0\.0\.0|\[::1?\])$/;

/**
 * A cookie goes to every port of its host. So a development server is shown under a loopback name that is not the
 * window's own. Undefined for all else: the window frames nothing that comes from another computer.
 */
export function appAddress(address: string, ownHost: string): string | undefined {
  if (!/^https?:/i.test(address) || !URL.canParse(address)) return undefined;
  const url = new URL(address);
  if (!THIS_COMPUTER.test(url.hostname)) return undefined;
  url.hostname = ownHost === "localhost" ? "127.0.0.1" : "localhost";
  return url.href;
}
