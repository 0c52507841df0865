// Who runs a company by what its own site says.

import { hasSecurityThreat, material } from '../../../generation/generation.ts';
import type { ResearchContext, SiteContacts } from '../candidate.ts';
import { rememberedWords } from '../dossier.ts';
import { askAbout, roleIn } from './asking.ts';
import { fetchPagesText } from './company-site.ts';
import { isNamedIn } from './names.ts';

const LEADERSHIP_PATHS = ['/about', '/about-us', '/team', '/company', '/blog'];
/**
 * Less text than this gives null without asking the model.
 */
const LEAST_TEXT = 80;
const MOST_TEXT = 3_500;

/**
 * Demands two or more words, the first two starting with a letter. "J. Lang" passes; "Jonas" alone
 * fails, and so does "Jonas Brandt, CEO", because a comma is not allowed.
 */
const NAME = /^\p{L}[\p{L}\p{N}_'’.-]* \p{L}[\p{L}\p{N}_'’. -]*$/u;

const SYSTEM = [
  "You extract the most senior reachable person (founder, CEO, owner) from a company website's text.",
  'Reply ONLY with JSON, no markdown: {"name": "<full name>" or null, "role": "<their title>" or null, "confidence": <0 to 1>}',
  'Only return a name that is explicitly stated in the text as founder/CEO/owner/president or clearly the principal.',
  'Where several run it together, take the first whose full name is stated. If there is none, name is null.',
  'Never guess or invent a name.',
];

/** Null when the site names nobody. Never throws. */
export async function findDecisionMaker(
  domain: string,
  { ownerName }: Pick<SiteContacts, 'ownerName'>,
  context: ResearchContext,
): Promise<{ name: string; role: string | null } | null> {
  // A name that is already known saves the page reads and the model call, but its role stays
  // unknown.
  if (ownerName) return { name: ownerName, role: null };
  const pages = await fetchPagesText(domain, LEADERSHIP_PATHS, context);
  // Suspicious lines go before the cut, so they use up none of the 3,500 characters. The
  // remembered words are added after the cut and do not count towards it.
  const named = pages
    .split('\n')
    .filter((line) => !hasSecurityThreat(line))
    .join('\n')
    .slice(0, MOST_TEXT);
  // In other languages these pages have other names, which the site's own menu tells.
  const text = [named, rememberedWords(context, domain)].filter(Boolean).join('\n');
  if (text.length < LEAST_TEXT) return null;
  const question = `Company website: ${domain}\n\nSite text:\n${material(text)}\n\nWho runs this company?`;
  const answer = await askAbout(context, SYSTEM, question);
  // A missing answer becomes an empty name, which fails the pattern below and ends in null.
  const name = typeof answer?.name === 'string' ? answer.name.trim() : '';
  // Models know founders of other companies as well.
  if (!NAME.test(name) || !isNamedIn(text, name)) return null;
  // A confidence that is left out does not count against a name that was found in the text: 0.4
  // rejects it, 0.5 keeps it.
  const { confidence } = answer ?? {};
  return confidence != null && Number(confidence) < 0.5 ? null : { name, role: roleIn(answer?.role) };
}
