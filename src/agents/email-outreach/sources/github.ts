// Finds makers of software by what they published on GitHub lately.

import { oneLine, parseJson } from '../../../generation/generation.ts';
import { DAY, EMAIL_SYNTAX, textIn } from '../../../shared/shared.ts';

import { say } from '../../common/common.ts';
import type { DiscoveryContext, ProspectCandidate } from '../candidate.ts';
import { type DiscoveryAdapter, keywordsOf, lines, nextOf, SEARCH_DAYS } from './adapter.ts';
import { ownSite } from './own-site.ts';

interface Repository {
  fullName: string;
  owner: string;
  ownerType: string;
  description: string;
  stars: number;
  homepage: string | null;
  url: string;
}

type Owner = Record<'name' | 'email' | 'blog' | 'company' | 'bio' | 'location', string | null>;

const API = 'https://api.github.com';
/** GitHub wants programs to name somebody to ask when they send too much. */
const SUPPORT_ADDRESS = 'support@tarvo.example';
const HEADERS = {
  'user-agent': `TarvoAI-Outreach (contact: ${SUPPORT_ADDRESS})`,
  accept: 'application/vnd.github+json',
};
/** The most requests in one run. Without a login, GitHub allows sixty an hour. */
const MAX_REQUESTS = 3;
const MAX_CANDIDATES = 8;
const REPOSITORIES = '20';
const YOUNGER_THAN_DAYS = 90;
const OWNER_DAYS = 7;
const LONGEST_DESCRIPTION = 300;

/** Null when there is no answer, or when this run may ask nothing more. */
type Ask = (path: string) => Promise<Record<string, unknown> | null>;

export const github: DiscoveryAdapter = {
  id: 'github',
  label: 'GitHub',
  needsPage: false,
  async discover(_page, context) {
    const keywords = keywordsOf(context);
    if (keywords.length === 0) return [];
    const ask = createAsk(context);
    const found: ProspectCandidate[] = [];
    for (const repository of await search(context, ask, nextOf(context, 'gh', keywords))) {
      if (found.length === MAX_CANDIDATES) break;
      const owner = await ownerOf(context, ask, repository.owner);
      const candidate = candidateOf(repository, owner);
      // Without the owner's profile, the repository's web site may still be a way to reach them.
      if (!owner && !candidate.siteUrl) continue;
      if (context.accept(candidate)) found.push(candidate);
    }
    return found;
  },
};

function createAsk({ httpsGetText }: DiscoveryContext): Ask {
  let asked = 0;
  return async (path) => {
    if (asked === MAX_REQUESTS) return null;
    asked++;
    const answer = parseJson(await httpsGetText(API + path, HEADERS).catch(() => ''));
    if (!answer || typeof answer !== 'object') return null;
    const { message } = answer as { message?: unknown };
    return /rate limit/i.test(textIn(message)) ? null : (answer as Record<string, unknown>);
  };
}

async function search(context: DiscoveryContext, ask: Ask, keyword: string): Promise<Repository[]> {
  const key = `gh:${keyword.toLowerCase()}`;
  const known = context.cacheGet<Repository[]>(key, SEARCH_DAYS);
  if (known) return known;
  say(context, `🐙 Searching GitHub repos for "${keyword}"`);
  const since = new Date(Date.now() - YOUNGER_THAN_DAYS * DAY).toISOString().slice(0, 10);
  const wanted = encodeURIComponent(`${keyword} created:>${since}`);
  const answer = await ask(`/search/repositories?q=${wanted}&sort=stars&order=desc&per_page=${REPOSITORIES}`);
  if (!Array.isArray(answer?.items)) return [];
  const repositories = answer.items.map(asRepository).filter(({ owner }) => owner);
  context.cacheSet(key, repositories);
  return repositories;
}

function asRepository(item: Record<string, unknown> | null): Repository {
  const owner = item?.owner as Record<string, unknown> | null | undefined;
  return {
    fullName: textIn(item?.full_name),
    owner: textIn(owner?.login),
    ownerType: textIn(owner?.type),
    description: oneLine(textIn(item?.description)).slice(0, LONGEST_DESCRIPTION),
    stars: Number(item?.stargazers_count) || 0,
    homepage: textIn(item?.homepage) || null,
    url: textIn(item?.html_url),
  };
}

async function ownerOf(context: DiscoveryContext, ask: Ask, login: string): Promise<Owner | null> {
  const key = `ghuser:${login.toLowerCase()}`;
  const known = context.cacheGet<Owner>(key, OWNER_DAYS);
  if (known) return known;
  const answer = await ask(`/users/${encodeURIComponent(login)}`);
  // Any other answer, such as "limit reached", is not a profile.
  if (!answer?.login) return null;
  const field = (name: string) => oneLine(textIn(answer[name])) || null;
  const owner: Owner = {
    name: field('name'),
    email: field('email'),
    blog: field('blog'),
    company: field('company'),
    bio: field('bio'),
    location: field('location'),
  };
  context.cacheSet(key, owner);
  return owner;
}

function candidateOf(repository: Repository, owner: Owner | null): ProspectCandidate {
  const { fullName, stars, description, homepage, url } = repository;
  const login = repository.owner.toLowerCase();
  const blog = ownSite(/^https?:\/\//i.test(owner?.blog ?? '') ? owner?.blog : null);
  const product = ownSite(homepage);
  const { siteUrl, domain } = [blog, product].find((site) => site.domain) ?? (blog.siteUrl ? blog : product);
  const email = owner?.email ?? '';
  const isCompany = repository.ownerType === 'Organization';
  return {
    identityKeys: [`gh:${login}`, ...(domain ? [`domain:${domain}`] : [])],
    source: 'github',
    name: owner?.name ?? null,
    company: owner?.company?.replace(/^@/, '') || (isCompany ? repository.owner : null),
    domain,
    siteUrl,
    knownEmail: EMAIL_SYNTAX.test(email) ? email : null,
    location: owner?.location ?? null,
    sourceUrl: url || null,
    evidence: lines(
      `GitHub repo: ${fullName} (${stars}★)${description && ` — ${description}`}`,
      owner?.bio && `Owner bio: ${owner.bio}`,
    ),
  };
}
