// Reads the headline of a public LinkedIn profile without being logged in. LinkedIn often refuses that; then
// there is no profile, and it is not tried again for two weeks.

import { attributesOf, parseJson, readableText, readMarkup } from '../../../generation/generation.ts';
import type { ResearchContext } from '../candidate.ts';

export interface PublicProfile {
  headline: string | null;
  summary: string | null;
}

const DAYS = 14;
const MAX_REDIRECTS = 2;
const HEADERS = { accept: 'text/html,application/xhtml+xml', 'accept-language': 'en-US,en;q=0.9' };
/** The login page that appears in place of a profile. It must not match people called "loginov". */
const WALL = /authwall|(?<!\/(in|company))\/(login|signup)|join now to see/i;
const WALL_WITHIN = 4_000;
const MIN_PAGE = 500;
const MIN_SUMMARY = 30;
const MAX_SUMMARY = 500;

/** The name of a person or company in a LinkedIn address; null for any other address. */
export function profileSlug(address: string): string | null {
  const url = URL.parse(address);
  if (!url || !/(^|\.)linkedin\.com$/.test(url.hostname)) return null;
  const [, slug] = /\/in\/([^/]*)/i.exec(url.pathname) ?? /\/company\/([^/]*)/i.exec(url.pathname) ?? [];
  return slug === undefined
    ? null
    : slug
        .toLowerCase()
        .replace(/[^a-z0-9-]/g, '')
        .slice(0, 80);
}

/** Never throws. */
export async function fetchPublicProfile(
  address: string,
  { httpsGetText, cacheGet, cacheSet }: Pick<ResearchContext, 'httpsGetText' | 'cacheGet' | 'cacheSet'>,
): Promise<PublicProfile | null> {
  const slug = profileSlug(address);
  if (!slug) return null;
  const key = `li:${slug}`;
  const known = cacheGet<PublicProfile | ''>(key, DAYS);
  if (known !== null) return known || null;
  const page = await httpsGetText(address, HEADERS, MAX_REDIRECTS).catch(() => undefined);
  // No connection is not a refusal, so it is not remembered.
  if (page === undefined) return null;
  const isWalled = page.length < MIN_PAGE || WALL.test(page.slice(0, WALL_WITHIN));
  const profile = isWalled ? null : readProfile(page);
  cacheSet(key, profile ?? '');
  return profile;
}

function readProfile(page: string): PublicProfile | null {
  const metas = new Map<string, string>();
  let person: Record<string, unknown> | undefined;
  for (const { tag, isEnd, markup, raw } of readMarkup(page)) {
    if (isEnd) continue;
    if (tag === 'meta') {
      const { property, name, content = '' } = attributesOf(markup);
      const key = (property || name || '').toLowerCase();
      if (!metas.has(key)) metas.set(key, readableText(content));
    } else if (tag === 'script' && /application\/ld\+json/i.test(markup)) {
      person ??= personIn(parseJson(raw));
    }
  }
  const title = (metas.get('og:title') ?? '').replace(/\s*\|\s*LinkedIn$/i, '').trim();
  const split = title.indexOf(' - ', 1);
  const headline = (split > 0 ? title.slice(split + 3).trim() : title) || jobOf(person);
  const about = metas.get('og:description') ?? '';
  const summary = about.length > MIN_SUMMARY ? about.slice(0, MAX_SUMMARY) : null;
  return headline || summary ? { headline, summary } : null;
}

type Node = Record<string, unknown>;

function personIn(data: unknown): Node | undefined {
  const graph = (data as Node | undefined)?.['@graph'];
  const nodes = Array.isArray(data) ? data : Array.isArray(graph) ? graph : [data];
  return nodes.find((node: Node | undefined) => [node?.['@type']].flat().includes('Person'));
}

function jobOf(person: Node | undefined): string | null {
  const job = [person?.jobTitle].flat()[0];
  if (typeof job !== 'string' || !job) return null;
  const employer = ([person?.worksFor].flat()[0] as Node | undefined)?.name;
  return typeof employer === 'string' && employer ? `${job} at ${employer}` : job;
}
