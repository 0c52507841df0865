// Lets a model find the rules of a community that an agent has to know before it writes there, whatever words
// and language they are in.

import { textIn } from '../shared/shared.ts';
import { readJsonObject } from './json.ts';
import type { ChatMessage, LlmCallConfig } from './llm/call.ts';
import type { LlmChat } from './llm/llm.ts';
import { material } from './prompts/material.ts';

/** A rule as the community wrote it; empty if there is none; undefined if nobody can tell. */
type Rule = string | undefined;

export interface Bans {
  /** The rule against texts that an AI wrote. */
  ai: Rule;
  /** The rule against promoting one's own products. */
  promotion: Rule;
}

/** The fewest letters in a rule, such as "광고 금지". */
const SHORTEST_RULE = 4;
/** How models say that there is no such rule, although asked to leave the field empty. */
const NONE =
  /^\W*(?:there (?:is|was) )?(?:none|null|false|empty|nothing|n\/a|no(?: such)? rules?|not (?:found|given|mentioned|applicable))(?: found)?\W*$/i;

/** Enough for two rules in any language. */
const MAX_TOKENS = 500;

/** Finds both rules. The model copies them out, so that it cannot claim one that does not exist. */
export async function findBans(chat: LlmChat, rules: string[], config: LlmCallConfig): Promise<Bans> {
  const answer = await chat(question(rules), config, { maxTokens: MAX_TOKENS }).catch(() => '');
  const form = readJsonObject(answer);
  const copied = (name: keyof Bans) => ruleIn(rules, form?.[name]);
  return { ai: copied('ai'), promotion: copied('promotion') };
}

/** The rule that the model has copied, if it really is one of these. */
export function ruleIn(rules: string[], copied: unknown): Rule {
  const [first = ''] = [copied].flat();
  if (copied === undefined || (first && typeof first !== 'string')) return undefined;
  const plain = (text: string) => text.toLowerCase().replace(/[^\p{L}\p{N}]/gu, '');
  const found = plain(textIn(first));
  if (found.length < SHORTEST_RULE || NONE.test(textIn(first))) return '';
  return rules.find((rule) => plain(rule).includes(found));
}

function question(rules: string[]): ChatMessage[] {
  const lines = [
    `The rules of the community:\n${material(rules.map((rule) => `- ${rule}`).join('\n'))}`,
    '',
    'Look for two rules, in whatever words and language they are written:',
    '"ai": one that forbids texts which an AI wrote or helped to write, or that wants them to be labelled.',
    '"promotion": one that forbids to advertise, to sell, to look for customers, or to speak of a product of one\'s own.',
    '',
    'Copy from each the words that say so, letter by letter. Leave it empty where there is no such rule. Answer with ONLY JSON: {"ai": "", "promotion": ""}',
  ];
  return [
    {
      role: 'system',
      content:
        'You read the rules of an online community for somebody who is about to write there. An AI writes their texts, and they have a product. If you miss a rule, they lose their account.',
    },
    { role: 'user', content: lines.join('\n') },
  ];
}
