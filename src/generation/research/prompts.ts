// The questions to the model during research, and the functions that read its answers.

import type { ResearchSource } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';
import type { ChatMessage } from '../llm/llm.ts';
import { material } from '../prompts/prompts.ts';
import type { SearchResult } from './web-search.ts';

/**
 * Optional fields that are missing or empty leave no trace in the prompt, because `ask` drops
 * their lines.
 */
export interface ResearchWish {
  platform: string;
  topic: string;
  /** What the user wants the research to find. */
  researchGoal?: string;
  personaBio?: string;
  /** Titles of articles that earlier posts used, so that the model chooses another one. */
  recentTitles?: string[];
}

/**
 * `generateResearchQuery` cleans the answer and checks it with `isNone`, so the word NONE in the
 * prompt has to stay in step with that function.
 */
export function queryPrompt(wish: ResearchWish): ChatMessage[] {
  const { platform, topic, researchGoal, personaBio, recentTitles = [] } = wish;
  return ask(
    `Somebody is about to write a post and wants to build it on something that happened this week. Give the search query that finds it.
Answer with ONLY the query: 3 to 8 words, names and nouns that a headline would use; no dates, quotation marks or operators.
Answer NONE when no news could help with this topic.`,
    [
      `Topic of the post (${platform}): ${topic}`,
      researchGoal && `Look for: ${researchGoal}`,
      personaBio && `The author: ${personaBio}`,
      recentTitles.length > 0 &&
        `Already used, so look for something else:\n${material(recentTitles.join('\n'))}`,
    ],
  );
}

/** Asks for the best article; read the answer with `parsePick`. */
export function newsPrompt(query: string, items: { text: string }[]): ChatMessage[] {
  // Numbers start at 0 here, since `findInNews` uses the pick directly as an index. In
  // `resultsPrompt` they start at 1.
  const list = items.map(({ text }, index) => `[${index}] ${text.slice(0, 300)}`).join('\n');
  return ask(
    `Pick the one news item that gives the most to say in a post. Prefer a concrete event, result or number over opinion, advertising and stock quotes.
Answer with ONLY JSON: {"pick": <its number, or -1 if none is about the topic>, "reason": "<one short sentence>"}`,
    [`Topic: ${query}`, `News:\n${material(list)}`],
  );
}

/**
 * Shared by both summaries, so that an article and a list of search results lead to the same kind
 * of notes.
 */
const NOTES = `Take notes for somebody who will write a short post. In 2 to 4 plain sentences say what happened, who is behind it, and the number or detail that makes it worth talking about. Report only what the source says, without opinion or advice.`;

/**
 * The answer is plain text and not JSON; NONE in it is recognised by `isNone`.
 */
export function articlePrompt(query: string, title: string, text: string): ChatMessage[] {
  return ask(
    `${NOTES}
Answer NONE when this is no article on the topic but a notice, a login or a list of links.`,
    [`Topic: ${query}`, `The article:\n${material(`${title}\n\n${text}`)}`],
  );
}

/**
 * Numbers start at 1, and `readResultsSummary` subtracts that again. Change both together.
 */
export function resultsPrompt(query: string, results: SearchResult[]): ChatMessage[] {
  const list = results.map(({ title, snippet }, index) => `${index + 1}. ${title}: ${snippet}`).join('\n');
  return ask(
    `${NOTES}
Answer with ONLY JSON: {"summary": "<the notes, empty when the results say nothing of use>", "source": <number of the result that says most of it, or null>}`,
    [`Topic: ${query}`, `Results of a web search:\n${material(list)}`],
  );
}

/**
 * `results` must be the same list, in the same order, that `resultsPrompt` numbered. Null when the
 * answer holds no JSON object, or its summary is missing, empty or "none".
 */
export function readResultsSummary(answer: string, results: SearchResult[]): ResearchSource | null {
  const { summary, source } = readJsonObject(answer) ?? {};
  if (typeof summary !== 'string' || isNone(summary)) return null;
  // A source of 2 gives `results[1]`. Null becomes 0 and so index -1, which finds nothing: the
  // summary is then kept, with an empty address and title.
  const { url = '', title = '' } = results[Number(source) - 1] ?? {};
  return { summary: summary.trim(), url, title, deep: false };
}

/**
 * Full stops are removed only at the end, together with quotation marks in any order: `"New chip
 * plant."` becomes `New chip plant`.
 */
export function withoutQuotes(answer: string): string {
  return answer.trim().replace(/^["'“”]+|["'“”.]+$/g, '');
}

/** Whether the model found nothing. Some models add their reasons to "none". */
export function isNone(answer: string): boolean {
  // Strips signs around the words, so "**None.**" becomes "None". An answer of nothing but signs
  // becomes empty, which also counts as none.
  const said = answer.replace(/^[^\p{L}\p{N}]+|[^\p{L}\p{N}]+$/gu, '');
  // With more words behind it, only NONE in capitals counts. "NONE: all results are old" is a
  // refusal, while "None of the banks raised rates" is a real summary.
  return /^(none)?$/i.test(said) || /^NONE\b/.test(said);
}

/**
 * Absent parts arrive as undefined, false or an empty string, and are removed before joining, so
 * they leave no blank paragraphs.
 */
function ask(system: string, user: (string | false | undefined)[]): ChatMessage[] {
  return [
    { role: 'system', content: system },
    { role: 'user', content: user.filter(Boolean).join('\n\n') },
  ];
}
