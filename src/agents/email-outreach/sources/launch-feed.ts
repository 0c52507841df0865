// The feed of launches as Product Hunt writes it: Atom, with the markup of each entry inside as text.

import { readableText } from '../../../generation/generation.ts';
import { domainOf } from './own-site.ts';

export interface Launch {
  slug: string;
  launchUrl: string;
  name: string;
  tagline: string;
  maker: string;
  /** Redirects to the product's own site. */
  outbound: string | null;
}

const SITE = 'https://www.producthunt.com';

export function readLaunches(feed: string): Launch[] {
  return feed
    .split('<entry>')
    .slice(1)
    .flatMap((part) => readLaunch(part.split('</entry>', 1)[0]) ?? []);
}

function readLaunch(entry: string): Launch | undefined {
  const name = readableText(contentOf(entry, 'title'));
  const page = tagsOf(entry, 'link').find((tag) => /\brel="alternate"/i.test(tag));
  const link = decode(hrefOf(page)).split('?', 1)[0];
  const postId = /Post\/(\d+)/.exec(contentOf(entry, 'id'))?.[1];
  const launchUrl = link || (postId && `${SITE}/posts/${postId}`);
  if (!name || !launchUrl) return undefined;
  const content = decode(contentOf(entry, 'content'));
  const outbound = tagsOf(content, 'a')
    .map((tag) => decode(hrefOf(tag)))
    .find((href) => domainOf(href) === 'producthunt.com' && URL.parse(href)?.pathname.startsWith('/r/p/'));
  const first = contentOf(content, 'p');
  return {
    slug: link ? link.replace(/^https?:\/\/[^/]+\/((products|posts)\/)?/i, '') : `post-${postId}`,
    launchUrl,
    name,
    // Without a tagline, the first paragraph holds only the links.
    tagline: tagsOf(first, 'a').length > 0 ? '' : readableText(first),
    maker: readableText(contentOf(entry, 'name')),
    outbound: outbound ?? null,
  };
}

/** The content of the first element with this name. */
function contentOf(markup: string, name: string): string {
  const start = new RegExp(`<${name}(?:\\s[^<>]*)?>`, 'i').exec(markup);
  if (!start) return '';
  const from = start.index + start[0].length;
  const length = markup.slice(from).search(new RegExp(`</${name}\\s*>`, 'i'));
  return length < 0 ? '' : markup.slice(from, from + length);
}

const tagsOf = (markup: string, name: string): string[] =>
  markup.match(new RegExp(`<${name}\\s[^<>]*>`, 'gi')) ?? [];

const hrefOf = (tag = '') => /\bhref="([^"]*)"/i.exec(tag)?.[1] ?? '';

const MARKS: Record<string, string> = { lt: '<', gt: '>', quot: '"', '#39': "'" };

const decode = (text: string) =>
  text.replace(/&(lt|gt|quot|#39);/g, (_, name) => MARKS[name]).replaceAll('&amp;', '&');
