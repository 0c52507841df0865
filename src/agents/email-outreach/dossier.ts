// What is known about a business, as text for models. Texts from outside are screened sentence by sentence:
// instructions for the model are removed, and the business is judged by the rest.

import {
  hasSecurityThreat,
  isMissing,
  mostTelling,
  pathsBut,
  pathsTo,
  readPageWords,
} from '../../generation/generation.ts';
import type { ProspectCandidate, ResearchContext, SiteContacts } from './candidate.ts';
import { openSite } from './people/company-site.ts';

const LONGEST_HEAD = 300;
const LONGEST_HOME = 4_500;
const LONGEST_OTHER = 1_200;
const MAX_OTHERS = 7;
/** How much text each question to the model contains. No more pages are read once there is this much. */
const ENOUGH = 8_000;
const LONGEST_LINE = 600;
const DAYS = 14;

const keyOf = (domain: string) => `words:${domain}`;

/**
 * What a business says about itself: on its front page, then on the pages about its story, its news and
 * common questions, then on the first pages of its menu. Empty when its site does not answer.
 */
export async function ownWords(domain: string, context: ResearchContext): Promise<string> {
  const known = context.cacheGet<string>(keyOf(domain), DAYS);
  if (known !== null) return known;
  const site = openSite(domain, context);
  const page = await site.read('');
  const home = readPageWords(page);
  if (site.isOut() || isMissing(home.title)) {
    context.unanswered();
    return '';
  }
  const seen = new Set(home.lines);
  const head = [home.title, home.description].map((text) => text.slice(0, LONGEST_HEAD));
  let text = [...head, told(home.lines, LONGEST_HOME)].filter(Boolean).join('\n');
  const paths = [...pathsTo(home.links, domain, TELLING), ...pathsBut(home.links, domain, SILENT)];
  for (const path of [...new Set(paths)].slice(0, MAX_OTHERS)) {
    if (text.length > ENOUGH) break;
    const { title, lines } = readPageWords(await site.read(path));
    const words = isMissing(title) ? '' : told(lines, LONGEST_OTHER, seen);
    if (words) text += `\nOn another of their pages:\n${words}`;
  }
  context.cacheSet(keyOf(domain), text);
  return text;
}

/** What `ownWords` found on an earlier day. Loads nothing. */
export const rememberedWords = (
  { cacheGet }: Pick<ResearchContext, 'cacheGet'>,
  domain: string | null,
): string => (domain && cacheGet<string>(keyOf(domain), 365)) || '';

/** Links to pages on which a business describes itself, then to its news. */
const TELLING = [
  /about|(^|\W)story|histor|histoire|storia|propos|qui.sommes|(ü|ue|u)ber.(uns|mich)|geschichte|unternehmen|philosophie|nosotros|qui[eé]nes|chi.siamo|over.ons|om.oss|om.os\b|o.nas\b|sobre|quem.somos|hakk[ıi]m[ıi]zda|会社|私たち|について|关于|關於|소개/,
  /news|changelog|release|aktuell|blog|journal|actualit|noticias|novit|nieuws|aktualno|お知らせ|ブログ|新闻|소식/,
  /faq|frequent|h[äa]ufige|versand|shipping|livraison|env[ií]os|spedizion|jobs?\b|career|karriere|stellen|recrut|empleo|lavora|よくある|採用/,
];

/** Pages without a text of the business's own, or with nothing but products. */
const SILENT =
  /privacy|datenschutz|privacidad|confidentialit|cookie|terms|conditions|\bagb\b|\bcg[uv]\b|widerruf|legal|l[eé]gales|impress|imprint|colofon|contact|kontakt|contatt|contato|log-?in|sign-?(in|up)|register|account|konto|wishlist|\bcart\b|basket|warenkorb|panier|carrito|carrello|checkout|search|suche|voucher|gutschein|gift|galler|galerie|galer[ií]a|review|bewertung|newsletter|sitemap|collections?\/|products?\/|produkte?\/|categor|\/tag\/|\/feed|\/wp-|book (now|a|online)|\/book(ing)?s?\/?$|プライバシー|お問い合わせ|特定商取引/;

/** The most informative lines, up to `max` characters, without those that another page has already given. */
function told(lines: string[], max: number, seen = new Set<string>()): string {
  const parts = lines
    .filter((line) => !seen.has(line))
    .flatMap((line) => (line.length > LONGEST_LINE ? line.split(SENTENCE_END) : line))
    .map((line) => line.slice(0, LONGEST_LINE));
  // Some pages are as long as a book, so only the lines that may be used are screened.
  const screened = mostTelling([...new Set(parts)], 3 * max)
    .split('\n')
    .map((line) => withoutThreats(line, isBanner));
  return withoutThreats(mostTelling(screened.filter(Boolean), max));
}

/** Matches cookie banners, but not a bakery that writes about its cookies. */
const isBanner = (sentence: string) =>
  /\b(uses?|verwende[nt]|nutz(en|t)|utilis(ons|e)( des)?|utiliz(amos|a)|usamos|utilizziamo( i)?|gebruik(en|t)|używamy( plików)?|använder) cookies?\b|\bcookies?\b.*\b(accept|consent|device|browser|technologies|policy|settings|preferences|traffic)\b|\b(accept|consent)\b.*\bcookies?\b/i.test(
    sentence,
  );

const SENTENCE_END = /(?<=[.!?])\s+|(?<=[。！？])/;

/**
 * Drops the rest of each line that has instructions for the model. Empty when what is left still has some.
 */
export function withoutThreats(text: string, isNoise: (sentence: string) => boolean = () => false): string {
  const lines = text.split('\n').map((line) => {
    const sentences = line.split(SENTENCE_END);
    const threat = sentences.findIndex(hasSecurityThreat);
    const fine = threat < 0 ? sentences : sentences.slice(0, threat);
    return fine
      .filter((sentence) => !isNoise(sentence))
      .join(' ')
      .trim();
  });
  const rest = lines.filter(Boolean).join('\n');
  return hasSecurityThreat(rest) ? '' : rest;
}

/**
 * Whether a name, company or place has instructions for the model. Unlike a page's text, these cannot be
 * shortened.
 */
export const talksToModels = ({ company, name, title, location }: ProspectCandidate): boolean =>
  hasSecurityThreat([company, name, title, location].join('\n'));

/** `words` are the result of `ownWords`. */
export function dossierText(
  candidate: ProspectCandidate,
  { phone }: Pick<SiteContacts, 'phone'>,
  words: string,
): string {
  const { company, name, title, domain, location, source, evidence } = candidate;
  return [
    company && `Company: ${company}`,
    name && `Person: ${name}${title ? `, ${title}` : ''}`,
    domain && `Website: ${domain}`,
    placeLine(location, source),
    (candidate.phone || phone) && `Phone: ${candidate.phone || phone}`,
    evidence && `How we found them:\n${evidence}`,
    words && `Their website says:\n${words}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** Google Maps also shows businesses outside the place that was searched, so the place is only "around". */
export const placeLine = (location: string | null | undefined, source: string | null): string =>
  location ? `${source === 'google-local' ? 'Found in a search around' : 'Location'}: ${location}` : '';
