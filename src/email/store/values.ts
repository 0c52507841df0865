// How addresses, domains and JSON are brought into the form in which the tables keep them.

/** Trimmed and in lower case; says nothing about whether it is an address. */
export function normEmail(value: unknown): string {
  return String(value ?? '')
    .trim()
    .toLowerCase();
}

/** The host of a domain or web address, without a leading "www.". */
export function normDomain(value: unknown): string {
  return normEmail(value)
    .replace(/^https?:\/\//, '')
    .replace(/^www\./, '')
    .replace(/\/.*$/s, '');
}

/** Domains that name a person rather than a company. */
const FREE_MAIL = new Set([
  'gmail.com',
  'googlemail.com',
  'outlook.com',
  'hotmail.com',
  'live.com',
  'msn.com',
  'yahoo.com',
  'yahoo.co.uk',
  'ymail.com',
  'aol.com',
  'icloud.com',
  'me.com',
  'mac.com',
  'proton.me',
  'protonmail.com',
  'pm.me',
  'zoho.com',
  'gmx.com',
  'gmx.net',
  'mail.com',
]);

export function isFreeMailDomain(value: unknown): boolean {
  return FREE_MAIL.has(normDomain(value));
}

/** What is not given becomes NULL; the rest compact JSON, which two queries search as text. */
export function json(value: unknown): string | null {
  return value == null ? null : JSON.stringify(value);
}

/** Null also when the text is no JSON. */
export function parsed<T>(text: string | null | undefined): T | null {
  try {
    return text ? JSON.parse(text) : null;
  } catch {
    return null;
  }
}
