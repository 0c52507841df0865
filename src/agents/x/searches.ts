// The agent's searches: the user's keywords, or otherwise subjects that founders talk about.

import { x } from '../../sites/sites.ts';

/**
 * Each entry is one query whose alternatives are joined by OR, so a single page load covers
 * several subjects.
 */
const USUAL = [
  'AI agents productivity OR LLM in production OR AI replacing knowledge work',
  'foundation models OR AI hype OR LLM limitations OR AI overpromised',
  'AI tools workflow OR AI copilot OR AI agent architecture',
  'GPT OR Claude OR Gemini product strategy OR AI moat',
  'product roadmap OR product prioritization OR ruthless focus startup',
  'product manager OR PM lessons OR shipping product startup',
  'go to market AI OR PLG product led growth OR founder led sales',
  'distribution strategy startup OR community led growth OR GTM 2026',
  'early stage sales OR startup distribution OR cold outreach not working',
  'information overload OR content overload OR too many tabs',
  'Stripe OR Linear OR Figma product culture OR execution startup',
  'compounding advantage OR product moat OR operational excellence startup',
  'founder product OR product obsessed OR build something people want',
];

export interface Search {
  query: string;
  url: string;
}

/**
 * The result is never empty, which `search` in discovery relies on: it takes its offset modulo the
 * length. With these 13 and an offset of 12, a run of three reads places 12, 0 and 1, and the next
 * starts at 0.
 */
export function searchesFor(keywords: string[]): Search[] {
  // The user's keywords replace the usual subjects entirely; the two are not mixed.
  const queries = keywords.length > 0 ? keywords : USUAL;
  return queries.map((query) => ({ query, url: x.searchUrl(query) }));
}
