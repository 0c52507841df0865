// Turns an endpoint that the user typed into an address that can be called.

const LOCAL_HOST = /^(localhost|127(\.\d+){3}|0\.0\.0\.0|\[::1\]|::1|[^/:]+\.local)(:\d*)?$/i;

/**
 * Removes trailing slashes and adds a missing scheme: HTTP for this computer and its network, otherwise
 * HTTPS.
 */
export function normalizeBaseUrl(typed: unknown): string {
  const address = String(typed ?? '')
    .trim()
    .replace(/^https?:\/*$|\/+$/i, '');
  if (!address || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address;
  const [host] = address.split('/');
  return `${LOCAL_HOST.test(host) ? 'http' : 'https'}://${address}`;
}
