// Decides whether an address that was found or guessed may be written to.

import { resolveMx } from 'node:dns/promises';
import { EMAIL_SYNTAX } from '../../shared/shared.ts';

export type EmailMethod = 'mailto' | 'scraped' | 'pattern' | 'pattern-name' | 'enrichment' | 'csv';

export interface EmailCandidate {
  email: string;
  method: EmailMethod;
  /** 0 to 1: how likely it reaches the right person; 0.5 when absent. */
  confidence?: number;
  /** The path of the page that shows it. */
  foundOn?: string | null;
  /** The words around it on that page, which often tell whose address it is or what it is for. */
  beside?: string;
  /** The person who reads it, according to these words. */
  reader?: string;
}

export interface VerifiedEmail {
  email: string;
  confidence: number;
  method: EmailMethod;
  /** A shared inbox: somebody reads it, but nobody knows who. */
  isRole: boolean;
  /** The service that looked it up. */
  provider?: string;
}

const ROLE_LOCALPARTS = new Set(
  'hello hi contact info support admin sales billing office help team founder founders enquiries inquiries general webmaster postmaster abuse'.split(
    ' ',
  ),
);

/** Domains whose mailboxes last a day at most. */
const DISPOSABLE_DOMAINS = new Set(
  '10minutemail.com dispostable.com fakeinbox.com getnada.com guerrillamail.com maildrop.cc mailinator.com mintemail.com mohmal.com sharklasers.com temp-mail.org tempmail.com throwawaymail.com trashmail.com yopmail.com'.split(
    ' ',
  ),
);

const MIN_CONFIDENCE = 0.3;
const ROLE_PENALTY = 0.2;
const NO_MAIL_PENALTY = 0.3;
const DNS_MS = 3_000;

const localPart = (email: string) => email.trim().toLowerCase().split('@')[0];

export const isRoleAddress = (email: string): boolean => ROLE_LOCALPARTS.has(localPart(email));

/** Inboxes for other matters, such as privacy or jobs. Their readers do not want offers. */
const FOR_OTHER_MATTERS =
  /^(privacy|datenschutz\w*|dsgvo|gdpr|rgpd|dpo|legal|jobs?|careers?|karriere|bewerbung\w*|personal|hr|recrut\w*|emploi|empleo|rrhh|lavora\w*|press\w*|prensa|stampa|media|newsletter|invoices?|rechnung\w*)$/;

const isForOtherMatters = (email: string): boolean => FOR_OTHER_MATTERS.test(localPart(email));

/** A shop's general inbox, in the languages in which businesses are found. */
const COUNTER =
  /^(book(ing)?s?|tables?|reserv\w*|orders?|bestell\w*|shop|store|laden|tienda|boutique|reception|rezeption|empfang|accueil|praxis|studio|kontakt|contact\w*|contatt\w*|contato|mail|email|post|buero|anfragen?|service|kundenservice|hallo|moin|hola|ciao|bonjour|events?)$/;

/** Leaves out shared inboxes. Personal addresses come first, then a shop's general one. */
export function personalAddresses(emails: EmailCandidate[]): EmailCandidate[] {
  const personal = emails.filter(({ email }) => !isRoleAddress(email) && !isForOtherMatters(email));
  const isCounter = ({ email }: EmailCandidate) => COUNTER.test(localPart(email));
  return [...personal.filter((one) => !isCounter(one)), ...personal.filter(isCounter)];
}

/** Null when the address is not worth a try. */
export async function verifyEmail(
  candidate: EmailCandidate,
  takesMail: (domain: string) => Promise<boolean | null> = hasMx,
): Promise<VerifiedEmail | null> {
  const email = candidate.email.trim().toLowerCase();
  const domain = email.slice(email.indexOf('@') + 1);
  if (!EMAIL_SYNTAX.test(email) || DISPOSABLE_DOMAINS.has(domain)) return null;
  const { method } = candidate;
  const isRole = isRoleAddress(email);
  let confidence = candidate.confidence ?? 0.5;
  if (isRole) confidence -= ROLE_PENALTY;
  if (method !== 'pattern' && (await takesMail(domain)) === false) confidence -= NO_MAIL_PENALTY;
  // Rounded, since 0.9 - 0.3 - 0.3 gives slightly less than 0.3.
  confidence = Math.round(confidence * 100) / 100;
  return confidence < MIN_CONFIDENCE ? null : { email, confidence, method, isRole };
}

/** Whether a domain accepts mail; null when that cannot be found out now. */
export async function hasMx(domain: string, look = resolveMx): Promise<boolean | null> {
  const { promise: late, resolve: giveUp } = Promise.withResolvers<null>();
  const timer = setTimeout(giveUp, DNS_MS, null);
  const answer = look(domain).then(
    // A single MX record without a host name says that the domain accepts no mail.
    (hosts) => hosts.some(({ exchange }) => exchange !== '' && exchange !== '.'),
    ({ code }) => (['ENODATA', 'ENOTFOUND'].includes(code) ? false : null),
  );
  try {
    return await Promise.race([answer, late]);
  } finally {
    clearTimeout(timer);
  }
}
