// Finds out how to reach a company, from the pages where companies usually say so.

import { normDomain } from '../../../email/email.ts';
import {
  isMissing,
  lowered,
  mostTelling,
  pathsTo,
  readableText,
  readPageWords,
  visibleText,
} from '../../../generation/generation.ts';
import { northAmericanNumber, todayKey } from '../../../shared/shared.ts';
import { type EmailCandidate, hasMx, isRoleAddress } from '../addresses.ts';
import type { ResearchContext, SiteContacts } from '../candidate.ts';
import { addressesIn, isNoise } from './addresses-in.ts';
import { openSite, PAGES_DAYS } from './company-site.ts';
import { passagesIn } from './passages.ts';

const CONTACT_PATHS = ['', '/contact', '/contact-us', '/about', '/about-us', '/team', '/imprint'];
/** Names of contact pages in other languages, as they appear in the menu of the front page. */
const CONTACT_LINKS = [
  /kontakt|contact|contatt|contato|ileti[sş]im|お問い合わせ|联系|聯絡|문의/,
  /find.us|visit.us|where.we.are|anfahrt|nous.trouver|dove.siamo|d[oó]nde.estamos|アクセス/,
  /impress|imprint|mentions.l[eé]gales|aviso.legal|note.legali|colofon|会社概要|特定商取引/,
];
const ROLE_GUESSES = ['hello', 'hi', 'contact'];
const ENOUGH_ADDRESSES = 3;
const LONGEST_TELLING = 900;
/** A page with more addresses is a directory, or a trap for robots. */
const MAX_ADDRESSES = 50;

/**
 * Never throws. If the site shows no address, common ones such as "info@" are guessed. With `again`, pages that
 * did not answer earlier today are asked once more.
 */
export async function findContacts(
  domain: string,
  context: ResearchContext,
  { again = false } = {},
): Promise<SiteContacts> {
  const name = normDomain(domain);
  const contacts: SiteContacts = { emails: [], phone: null, passages: [] };
  if (!name) return contacts;
  const key = `contacts:${name}`;
  const known = context.cacheGet<SiteContacts>(key, PAGES_DAYS);
  if (known && (!known.missedOn || (known.missedOn === todayKey() && !again))) return known;

  const site = openSite(name, context);
  let home = '';
  for (const path of CONTACT_PATHS) {
    const page = await site.read(path);
    home ||= page;
    recordPage(contacts, { path, page });
    if (contacts.emails.length >= ENOUGH_ADDRESSES && contacts.phone && contacts.passages.length > 0) break;
  }
  if (contacts.passages.length === 0 || contacts.emails.every(({ email }) => isRoleAddress(email))) {
    const { title, links } = readPageWords(home);
    const paths = pathsTo(links, name, CONTACT_LINKS);
    for (const path of paths.filter((path) => !CONTACT_PATHS.includes(path.replace(/\/$/, '')))) {
      recordPage(contacts, { path, page: await site.read(path) });
    }
    if (isMissing(title) || !site.isWhole()) contacts.missedOn = todayKey();
  }
  const isOwn = ({ email }: EmailCandidate) => email.endsWith(`@${name}`);
  // Without a network, somebody else may have answered in place of the site, such as a hotel.
  const isDoubtful = contacts.missedOn || !contacts.emails.some(isOwn);
  if (isDoubtful && !(await context.hasNetwork())) return { ...contacts, isOffline: true };
  contacts.emails = [...contacts.emails.filter(isOwn), ...contacts.emails.filter((email) => !isOwn(email))];
  if (contacts.emails.length === 0 && (await hasMx(name)) === true) {
    contacts.emails = ROLE_GUESSES.map((role) => ({
      email: `${role}@${name}`,
      method: 'pattern',
      confidence: 0.4,
      foundOn: null,
    }));
  }
  context.cacheSet(key, contacts);
  return contacts;
}

/** Adds what a page tells. Known values stay unchanged. */
function recordPage(contacts: SiteContacts, { path, page }: Record<'path' | 'page', string>): void {
  if (!page) return;
  const text = visibleText(page);
  const add = (method: 'mailto' | 'scraped', confidence: number, found: string[]) => {
    for (const email of found.slice(0, 2 * MAX_ADDRESSES)) {
      if (contacts.emails.length === MAX_ADDRESSES) return;
      if (isNoise(email) || contacts.emails.some((known) => known.email === email)) continue;
      contacts.emails.push({
        email,
        method,
        confidence,
        foundOn: path || '/',
        beside: besideOf(text, email) ?? besideLinkTo(email, page),
      });
    }
  };
  add('mailto', 0.95, mailLinks(page).flatMap(addressesIn));
  add('scraped', 0.9, addressesIn(text));
  contacts.phone ??= /tel:([\d+()\s.-]{7,20})/i.exec(page)?.[1].trim() || northAmericanNumber(text);
  const { title, lines } = readPageWords(page);
  if (isMissing(title)) return;
  // Pages about a business name people without a title too, so their text is kept. `ownWords` already covers
  // the front page.
  const telling = path && mostTelling(lines, LONGEST_TELLING).replaceAll('\n', ' ');
  if (telling && !contacts.passages.includes(telling)) contacts.passages.push(telling);
  contacts.passages.push(...passagesIn(text, contacts.passages));
}

/**
 * Adds addresses that occur only in `words`, the text of the site's other pages: some sites give an address
 * only next to its purpose.
 */
export function withAddressesIn(words: string, contacts: SiteContacts): SiteContacts {
  const known = contacts.emails.map(({ email }) => email);
  const found = addressesIn(words).filter((email) => !isNoise(email) && !known.includes(email));
  const emails = [...new Set(found)].map((email) => ({
    email,
    method: 'scraped' as const,
    confidence: 0.9,
    foundOn: null,
    beside: besideOf(words, email),
  }));
  return { ...contacts, emails: [...contacts.emails, ...emails] };
}

const [BEFORE, AFTER] = [160, 60];

/** The words around an address; undefined when people cannot read it on the page. */
function besideOf(text: string, email: string): string | undefined {
  const at = lowered(text).indexOf(email);
  return at < 0 ? undefined : readableText(text.slice(Math.max(0, at - BEFORE), at + email.length + AFTER));
}

const LINK = 400;

/** The text around a link whose own text is not the address. */
function besideLinkTo(email: string, page: string): string | undefined {
  const at = lowered(page).indexOf(email);
  if (at < 0) return undefined;
  const start = page.indexOf('>', Math.max(0, at - LINK)) + 1;
  const end = page.lastIndexOf('<', at + LINK);
  return (
    (start < at && readableText(page.slice(start, Math.max(at, end))).slice(-BEFORE - AFTER)) || undefined
  );
}

const mailLinks = (page: string): string[] =>
  Array.from(page.matchAll(/mailto:([^"'?\s>]{1,1000})/gi), ([, address]) => {
    try {
      return decodeURIComponent(address);
    } catch {
      return address;
    }
  });
