// Whoever built a site leaves an address at the foot of it, and is not whom the company's mail is for.

import { visibleText } from '../../../generation/generation.ts';

const CREDIT =
  /(?:site|web ?design|homepage|design(?:ed)?|developed|built|hosted|powered|created|umsetzung|gestaltung|programmierung|r[ée]alisation|conception|dise[ñn]o|desarrollo|realizzazione|realisatie)\s*(?:by|von|par|por|da|di|door|av|:|–|-|©)\s[^.@]{0,60}$/;
const BEFORE = 80;
const MARKUP_BEFORE = 400;

/** Both in lower case. */
export function isOfSiteMaker(page: string, email: string): boolean {
  const at = page.indexOf(email);
  if (at < 0) return false;
  const before = visibleText(page.slice(Math.max(0, at - MARKUP_BEFORE), at));
  return CREDIT.test(`${before} `.slice(-BEFORE));
}
