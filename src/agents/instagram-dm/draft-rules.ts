// Rules for messages. The site hides first messages with links in a folder that nobody opens, and an answer
// has a link only when the person asked for one.

import { isAbbreviation } from '../../generation/generation.ts';

export interface DraftRules {
  isReply: boolean;
  /** The person asked for a link in their latest messages. */
  linkRequested: boolean;
  productUrl: string;
  maxWords: number;
  maxChars: number;
}

export const validDraft = (text: string, rules: DraftRules) => draftFlaws(text, rules).length === 0;

/** What is wrong with a text, in words for the model. */
export function draftFlaws(text: string, rules: DraftRules): string[] {
  const { maxWords, maxChars } = rules;
  const draft = text.trim();
  const words = draft.split(/\s+/).length;
  return [
    !draft && 'it is empty',
    draft.length > maxChars && `it has ${draft.length} characters, maximum ${maxChars}`,
    words > maxWords && `it has ${words} words, maximum ${maxWords}`,
    !mayHoldItsLinks(draft, rules) && 'it has a web address, or a name that reads like one',
  ].filter((flaw) => typeof flaw === 'string');
}

const LABEL = '[a-z0-9](?:[a-z0-9-]{0,61}[a-z0-9])?';
const LINK = /https?:\/\/|\bwww\./i;
const DOTTED = new RegExp(`\\b(?:${LABEL}\\.)+[a-z]{2,63}\\b`, 'gi');

/** Names such as "Node.js" count as links, and abbreviations such as "t.ex." do not. */
export const holdsLink = (text: string) =>
  LINK.test(text) || (text.match(DOTTED) ?? []).some((name) => !isAbbreviation(name));

function mayHoldItsLinks(text: string, { isReply, linkRequested, productUrl }: DraftRules): boolean {
  if (!holdsLink(text)) return true;
  const isWanted = isReply && linkRequested && productUrl !== '' && text.includes(productUrl);
  return isWanted && !holdsLink(text.replace(productUrl, () => ''));
}

const THING = '(?:link|url|website|site)';
const GIVE = '(?:send|share|drop|give|provide)';
const THE = '(?:(?:the|your|a) )?';

const REFUSAL = new RegExp(
  `\\b(?:do not|don['’]?t|never|no need to|without|stop)\\b.{0,35}?\\b${THING}\\b`,
  'i',
);
/** Refusals in other languages, without accents. */
const REFUSAL_ELSEWHERE =
  /\b(?:kein\w*|nicht|no me|non mi|pas|geen)\b.{0,25}?\b(?:link|enlace|lien|web|website|site)\b/i;
const REQUESTS = [
  `${GIVE} (?:(?:me|us) )?${THE}(?:product )?${THING}`,
  `(?:can|could|would|will) you (?:please )?${GIVE}\\b.{0,35}?\\b${THING}`,
  `${THING} (?:please|pls)`,
  `(?:do you have|what['’]s|what is) ${THE}${THING}`,
  'where (?:can|could|do) i (?:find|try|test|buy|sign up|learn more|see)',
  'how (?:can|do) i (?:try|test|buy|sign up|learn more|get started)',
  '(?:schick|send|gib|hast|habt)\\w* .{0,25}?(?:link|webseite|website)',
  '(?:manda|passa|pasa|envia|comparte|dame|dammi)\\w* .{0,25}?(?:enlace|link|web)',
  '(?:envoi|donne|passe)\\w*.{0,25}?(?:lien|site)',
  '(?:stuur|heb je|heeft u) .{0,25}?(?:link|website)',
].map((request) => new RegExp(`\\b${request}\\b`, 'i'));

/** Whether a person asks for a link to the product. */
export function inboundRequestsLink(text: string): boolean {
  const said = text.normalize('NFD').replace(/\p{M}/gu, '').replace(/\s+/g, ' ').trim();
  return (
    !REFUSAL.test(said) && !REFUSAL_ELSEWHERE.test(said) && REQUESTS.some((request) => request.test(said))
  );
}
