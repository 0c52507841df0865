// Converts addresses, domains and JSON to the form in which the tables store them.

import { domainToASCII } from 'node:url';

/**
 * Trimmed and in lower case, with a domain such as "müller.de" in the ASCII form that every mail server
 * accepts. Does not check whether it is a valid address.
 */
export function normEmail(value: unknown): string {
  const address = String(value ?? '')
    .trim()
    .toLowerCase();
  const [, before, domain] = /^(.*@)([^@]*\P{ASCII}[^@]*)$/u.exec(address) ?? [];
  return domain ? before + (domainToASCII(domain) || domain) : address;
}

/** The host of a domain or web address, without a leading "www.". */
export function normDomain(value: unknown): string {
  return normEmail(value)
    .replace(/^https?:\/\//, '')
    .replace(/^www\./, '')
    .replace(/\/.*$/s, '');
}

/** Providers where people have private mailboxes, so the domain does not tell their company. */
const FREE_MAIL = new Set(
  `gmail.com googlemail.com hotmail.com live.com msn.com outlook.com yahoo.com ymail.com rocketmail.com aol.com icloud.com
  me.com mac.com proton.me protonmail.com pm.me zoho.com gmx.com gmx.net mail.com fastmail.com tutanota.com
  web.de t-online.de freenet.de arcor.de posteo.de mailbox.org aon.at bluewin.ch orange.fr wanadoo.fr free.fr laposte.net
  sfr.fr libero.it virgilio.it alice.it tin.it tiscali.it telefonica.net sapo.pt btinternet.com virginmedia.com
  ntlworld.com sky.com talktalk.net ziggo.nl kpnmail.nl planet.nl hetnet.nl telenet.be skynet.be wp.pl o2.pl onet.pl
  interia.pl seznam.cz centrum.cz abv.bg ukr.net mail.ru yandex.ru bk.ru inbox.ru list.ru comcast.net verizon.net att.net
  sbcglobal.net bellsouth.net cox.net charter.net earthlink.net shaw.ca rogers.com sympatico.ca bigpond.com
  uol.com.br bol.com.br terra.com.br rediffmail.com qq.com 163.com 126.com naver.com daum.net hanmail.net`.split(
    /\s+/,
  ),
);
/** The same services in many countries, such as yahoo.co.uk. */
const NATIONAL = /^(?:gmail|gmx|hotmail|icloud|live|outlook|protonmail|yahoo)\.(?:com?\.)?[a-z]{2}$/;

export function isFreeMailDomain(value: unknown): boolean {
  const domain = normDomain(value);
  return FREE_MAIL.has(domain) || NATIONAL.test(domain);
}

/** The domain of the company to which an address belongs; null for private mailboxes. */
export function companyDomainOf(address: string | null | undefined): string | null {
  const domain = address?.split('@')[1];
  return domain && !isFreeMailDomain(domain) ? domain : null;
}

/** Null stays NULL. Do not format the JSON: two queries search it as text. */
export function json(value: unknown): string | null {
  return value == null ? null : JSON.stringify(value);
}

/** A list for `IN`. Only for constants, since nothing is escaped. */
export const sqlList = (words: readonly string[]): string =>
  `(${words.map((word) => `'${word}'`).join(', ')})`;

/** Null also for invalid JSON. */
export function parsed<T>(text: string | null | undefined): T | null {
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}

/** Whether SQLite refused a duplicate value in a unique column. */
export const isNotUnique = (error: unknown): boolean => (error as { errcode?: number }).errcode === 2067;

/** SQL: the user has not removed it from the review queue. */
export const IN_QUEUE = '(archived_at IS NULL AND deleted_at IS NULL)';

/** SQL: it could not leave for days, and the user has not decided about it yet. */
export const IS_MISSED = `(status = 'pending_review' AND missed_at IS NOT NULL AND ${IN_QUEUE})`;

/** SQL: it can still be sent. */
export const UNSENT = `(status IN ('pending_review', 'approved', 'sending', 'failed'))`;
