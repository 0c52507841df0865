// What is known about a business, as models read it. What comes from others is screened line by line: a site that talks
// to the model loses those words, and is judged by the rest.

import { extractFromHtml, hasSecurityThreat } from '../../generation/generation.ts';
import type { ProspectCandidate, ResearchContext, SiteContacts } from './candidate.ts';
import { openSite } from './people/company-site.ts';

const LONGEST = 3_000;
const LONGEST_HEAD = 500;
const DAYS = 14;
/** A home page with less on it says more about the business elsewhere. */
const THIN = 500;

const keyOf = (domain: string) => `words:${domain}`;

/** What a business says about itself, where its menus and banners are left out. Empty when its site does not answer. */
export async function ownWords(domain: string, context: ResearchContext): Promise<string> {
  const known = context.cacheGet<string>(keyOf(domain), DAYS);
  if (known !== null) return known;
  const site = openSite(domain, context);
  const home = await site.read('');
  if (site.isOut() || isRefused(home)) {
    context.unanswered();
    return '';
  }
  let text = wordsOn(home);
  if (text.length < THIN) {
    const about = await site.read('/about');
    if (!isRefused(about)) text = [text, wordsOn(about)].join('\n').trim();
  }
  text = text.slice(0, LONGEST);
  context.cacheSet(keyOf(domain), text);
  return text;
}

/** Errors and questions for robots come as pages, too, and say nothing about the business. */
const isRefused = (page: string): boolean =>
  /^\W*(error )?(40\d|50\d)\b|\b(page )?not found\b|\bforbidden\b|\baccess denied\b|just a moment|attention required|(service|temporarily) unavailable|bad gateway|account suspended/i.test(
    extractFromHtml(page.slice(0, 20_000)).title.slice(0, LONGEST_HEAD),
  );

/** The same from an earlier day, without asking the site. */
export const rememberedWords = (
  { cacheGet }: Pick<ResearchContext, 'cacheGet'>,
  domain: string | null,
): string => (domain && cacheGet<string>(keyOf(domain), 365)) || '';

function wordsOn(page: string): string {
  const { title, description, bodyText } = extractFromHtml(page);
  const start = page.search(/<main\b/i);
  const main = start < 0 ? '' : extractFromHtml(page.slice(start, page.lastIndexOf('</main'))).bodyText;
  const text = main.length < LEAST_MAIN ? bodyText : main;
  const said = [title.slice(0, LONGEST_HEAD), description.slice(0, LONGEST_HEAD), text];
  return withoutThreats(said.filter(Boolean).join('\n'), isBanner);
}

/** Most sites mark what they have to say; some mark only a part of it. */
const LEAST_MAIN = 200;

/** Bakeries speak of cookies, too. */
const isBanner = (sentence: string) =>
  /\b(uses?|verwende[nt]|nutz(en|t)|utilis(ons|e)( des)?|utiliz(amos|a)|usamos|utilizziamo( i)?|gebruik(en|t)|używamy( plików)?|använder) cookies?\b|\bcookies?\b.*\b(accept|consent|device|browser|technologies|policy|settings|preferences|traffic)\b|\b(accept|consent)\b.*\bcookies?\b/i.test(
    sentence,
  );

/** Empty when what is left talks to the model still. */
export function withoutThreats(text: string, isNoise: (sentence: string) => boolean = () => false): string {
  const sentences = text
    .split(/(?<=[.!?])\s+|(?<=[。！？])|\n/)
    .filter((sentence) => sentence.trim() && !hasSecurityThreat(sentence) && !isNoise(sentence));
  const rest = sentences.join('\n');
  return hasSecurityThreat(rest) ? '' : rest;
}

/** `words` as `ownWords` gives them. */
export function dossierText(
  candidate: ProspectCandidate,
  { ownerName, phone }: Pick<SiteContacts, 'ownerName' | 'phone'>,
  words: string,
): string {
  const { company, name, title, domain, location, source, evidence } = candidate;
  const person = name || ownerName;
  return [
    company && `Company: ${company}`,
    person && `Person: ${person}${title ? `, ${title}` : ''}`,
    domain && `Website: ${domain}`,
    placeLine(location, source),
    (candidate.phone || phone) && `Phone: ${candidate.phone || phone}`,
    evidence && `How we found them:\n${evidence}`,
    words && `Their website says:\n${words}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** Maps show what lies around the place that was searched, too. */
export const placeLine = (location: string | null | undefined, source: string | null): string =>
  location ? `${source === 'google-local' ? 'Found in a search around' : 'Location'}: ${location}` : '';
