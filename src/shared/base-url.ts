// An endpoint of the user's own, as typed, brought to an address that can be called.

const LOCAL_HOST = /^(localhost|127(\.\d+){3}|0\.0\.0\.0|\[::1\]|::1|[^/:]+\.local)(:\d*)?$/i;

/** Removes trailing slashes and adds a missing scheme: HTTP for this computer and its network, else HTTPS. */
export function normalizeBaseUrl(typed: unknown): string {
  const address = String(typed ?? '')
    .trim()
    .replace(/^https?:\/*$|\/+$/i, '');
  if (!address || /^[a-z][a-z\d+.-]*:\/\//i.test(address)) return address;
  const [host] = address.split('/');
  return `${LOCAL_HOST.test(host) ? 'http' : 'https'}://${address}`;
}
