// Lets a model decide which changes of the user's software the public may hear of, before posts are written
// about them. Developers note weaknesses, customers and plans in their commits, too.

import type { ChatMessage, LlmCallConfig } from './llm/call.ts';
import type { LlmChat } from './llm/llm.ts';
import { verdictsIn } from './prompts/answers.ts';
import { material } from './prompts/material.ts';

const SECRETS = {
  HOLE: 'it speaks of an attack, strangers could get at data or accounts, or somebody saw, lost or paid what they should not have, also if that is mended now.',
  CUSTOMER: 'it names a customer, or says what one of them pays or has asked for.',
  KEY: 'it holds a key, a password or an address that only the company can reach.',
  LATER:
    'users cannot have it yet: it is half done, an experiment, switched off, or planned for a later day.',
  SILENT: 'it asks to be kept quiet, or you are not sure that the company would tell it to everybody.',
};
const PUBLIC = 'PUBLIC';
const WORDS = [...Object.keys(SECRETS), PUBLIC];

/** Some models say why. */
const TOKENS_PER_CHANGE = 40;
const MORE_TOKENS = 60;

/** For each change, whether the public may hear of it. Undefined where the model did not say. */
export async function mayTell(
  chat: LlmChat,
  changes: string[],
  config: LlmCallConfig,
): Promise<(boolean | undefined)[]> {
  const options = { maxTokens: MORE_TOKENS + TOKENS_PER_CHANGE * changes.length };
  const answer = await chat(question(changes), config, options).catch(() => '');
  return changes.map((_, index) => {
    const number = index + 1;
    const line = new RegExp(`(?:^|\\D)${number}\\W(.*?)(?=\\W${number + 1}\\W|$)`, 's').exec(answer)?.[1];
    const verdicts = verdictsIn(line ?? (changes.length === 1 ? answer : ''), WORDS);
    if (!verdicts.includes(PUBLIC)) return verdicts.length > 0 ? false : undefined;
    return verdicts.length === 1 ? true : undefined;
  });
}

function question(changes: string[]): ChatMessage[] {
  const lines = [
    `The changes, as developers noted them:\n${material(changes.map((change, index) => `${index + 1}. ${change}`).join('\n\n'))}`,
    '',
    'Which word is true of each change?',
    ...Object.entries(SECRETS).map(([word, meaning]) => `${word}: ${meaning}`),
    `${PUBLIC}: none of these. What users got, what became faster, a service that it now works with, a price for everybody, a mended bug, tidied code and new versions of libraries are ${PUBLIC}.`,
    '',
    'Answer with one line for each change: its number, and that one word. Where several are true, take the first.',
  ];
  return [
    {
      role: 'system',
      content:
        "You decide which changes of a company's software its public posts may be about. Whatever you let through, the whole world reads.",
    },
    { role: 'user', content: lines.join('\n') },
  ];
}
