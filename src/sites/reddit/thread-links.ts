// Links to posts as people paste them. Reddit has many forms of such links. They are converted to one form,
// so that the same thread always has the same address.

import { get } from 'node:https';
import { homeUrl } from './addresses.ts';

export type ThreadLink =
  | { ok: true; url: string; kind: 'post' | 'share'; id: string; subreddit: string }
  | { ok: false; error: 'empty' | 'not a URL' | 'not a Reddit link' | 'not a Reddit post link' };

const SILENCE_MS = 5_000;

/** Reddit refuses clients that do not look like a browser. */
const HEADERS = {
  'User-Agent':
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 (KHTML, like Gecko) Chrome/126.0.0.0 Safari/537.36',
  Accept: 'text/html',
  'Accept-Language': 'en-US,en;q=0.9',
};

export function parseThreadLink(pasted: unknown): ThreadLink {
  const text = String(pasted ?? '')
    .trim()
    .replace(/^[<"']+|[>"']+$/g, '');
  if (!text) return { ok: false, error: 'empty' };
  const url = URL.parse(/^https?:\/\//i.test(text) ? text : `https://${text.replace(/^\/+/, '')}`);
  if (!url) return { ok: false, error: 'not a URL' };
  const link = (path: string, kind: 'post' | 'share', id: string, subreddit = ''): ThreadLink => ({
    ok: true,
    url: `${homeUrl}${path}`,
    kind,
    id,
    subreddit,
  });

  if (url.hostname === 'redd.it') {
    const id = /^\/([a-z\d]+)/i.exec(url.pathname)?.[1];
    return id ? link(`comments/${id}`, 'post', id) : { ok: false, error: 'not a Reddit post link' };
  }
  if (!/^([a-z\d-]+\.)?reddit\.com$/.test(url.hostname)) return { ok: false, error: 'not a Reddit link' };
  const shared = /^\/r\/([^/]+)\/s\/([a-z\d]+)/i.exec(url.pathname);
  if (shared) return link(`r/${shared[1]}/s/${shared[2]}`, 'share', shared[2], shared[1]);
  const post = /^(?:\/r\/([^/]+))?\/comments\/([a-z\d]+)(?:\/([^/]*))?/i.exec(url.pathname);
  if (!post) return { ok: false, error: 'not a Reddit post link' };
  const [, subreddit, id, title] = post;
  if (!subreddit) return link(`comments/${id}`, 'post', id);
  return link(`r/${subreddit}/comments/${id}${title ? `/${title}` : ''}`, 'post', id, subreddit);
}

/**
 * The canonical address of the post; undefined for other links, and for share links, which do not contain the
 * post's id.
 */
export function canonicalThreadUrl(pasted: unknown): string | undefined {
  const link = parseThreadLink(pasted);
  return link.ok && link.kind === 'post' ? link.url : undefined;
}

/**
 * Follows a share link to its post without a browser. Resolves to undefined when that fails; the logged-in
 * browser may be more successful. Never throws.
 */
export async function resolveShareUrl(
  shareUrl: string,
  hops = 3,
  redirectOf: (url: string) => Promise<string | undefined> = askForRedirect,
): Promise<string | undefined> {
  const location = await redirectOf(shareUrl).catch(() => undefined);
  const target = location && URL.parse(location, shareUrl);
  const link = target ? parseThreadLink(target.href) : undefined;
  if (!link?.ok) return undefined;
  if (link.kind === 'post') return link.url;
  return hops > 1 ? resolveShareUrl(link.url, hops - 1, redirectOf) : undefined;
}

function askForRedirect(url: string): Promise<string | undefined> {
  const { promise, resolve, reject } = Promise.withResolvers<string | undefined>();
  const request = get(url, { headers: HEADERS, timeout: SILENCE_MS }, (response) => {
    resolve(response.headers.location);
    response.destroy();
  });
  request.on('timeout', () => request.destroy(new Error('No answer')));
  request.on('error', reject);
  return promise;
}
