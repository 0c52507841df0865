// The parts of a prompt with what the agent has written and learned. Each part is empty when there is nothing
// to say.

import type { AgentMemory, FeedbackEntry, LearnedRule } from '../../shared/shared.ts';
import { oneLine } from '../one-line.ts';
import { earlierTexts } from '../prompts/prompts.ts';
import { hasSecurityThreat } from '../screens/screens.ts';
import { formatForPrompt } from './entries.ts';

/** Examples of what the user likes, newest first. */
export interface FeedbackContext {
  /** Texts that the user has chosen as examples of style. */
  references: FeedbackEntry[];
  approved: FeedbackEntry[];
  edited: FeedbackEntry[];
}

const RECENT_ENTRIES = 10;
const MAX_CHARS = 700;

/** For prompts for public texts. Begins with two line breaks. */
export function buildContext(memory: AgentMemory, platform: string): string {
  const keys = relatedKeys(platform);
  const written = inAny(memory.entries, keys).filter(({ content }) => !hasSecurityThreat(content));
  const recent = formatForPrompt(written.slice(-RECENT_ENTRIES));
  return blocks(
    recent &&
      `--- Recent posts (don't repeat these angles or phrases) ---\n${earlierTexts(recent)}\nBegin the next one with another word than each of these, and build it in another way.`,
    ...taughtBlocks(memory, keys),
  );
}

/** For prompts for direct messages: what the user taught, without the agent's own earlier drafts. */
export function buildDmContext(memory: AgentMemory, platform: string): string {
  return blocks(...taughtBlocks(memory, [platform]));
}

/** For prompts that choose posts. */
export function buildTargetingContext(memory: AgentMemory, platform: string): string {
  const rules = appliedRules(memory, [platform], ['targeting']);
  return (
    rules &&
    `The user has rejected past picks for these reasons — do not pick posts like that again:\n${rules}`
  );
}

export function getFeedbackContext(memory: AgentMemory, platform: string, limit = 5): FeedbackContext {
  return examplesIn(inAny(memory.feedback, [platform]), limit);
}

export function formatFeedbackForPrompt({ references, approved, edited }: FeedbackContext): string {
  const examples = [
    ...references.map(
      ({ original, context }) =>
        `Write like this, with none of its facts: ${cut(original)}${context && `\n(${oneLine(context)})`}`,
    ),
    ...approved.map((entry) => `Approved: ${cut(textOf(entry))}`),
    ...edited.map(
      ({ original, final }) => `You wrote: ${cut(original)}\nThe user changed it to: ${cut(final ?? '')}`,
    ),
  ];
  return examples.length
    ? `--- Personalized style (learn from past feedback) ---\n${earlierTexts(examples.join('\n\n'))}`
    : '';
}

/**
 * Agents on X store their own texts under `twitter`, but corrections of their drafts under one of the other
 * keys.
 */
const X_KEYS = ['twitter', 'twitter-post', 'twitter-reply', 'github-twitter'];

function relatedKeys(platform: string): string[] {
  return X_KEYS.includes(platform) ? X_KEYS : [platform];
}

function taughtBlocks(memory: AgentMemory, keys: string[]): string[] {
  const rules = appliedRules(memory, keys, ['style', 'format']);
  return [
    formatFeedbackForPrompt(examplesIn(inAny(memory.feedback, keys), 5)),
    rules && `--- What this user has taught you ---\n${rules}`,
  ];
}

function examplesIn(feedback: FeedbackEntry[], limit: number): FeedbackContext {
  const newestFirst = feedback.toReversed();
  const recent = newestFirst.slice(0, 2 * limit);
  return {
    references: newestFirst.filter(({ pinned, original }) => pinned && original).slice(0, 2),
    approved: recent
      .filter((entry) => entry.action === 'approved' && !entry.pinned && textOf(entry))
      .slice(0, 1),
    edited: recent.filter(({ action, final }) => action === 'edited' && final).slice(0, 3),
  };
}

function textOf({ final, original }: FeedbackEntry): string {
  return final || original;
}

/** The rules that apply, one line each, the most confirmed first. */
function appliedRules(memory: AgentMemory, keys: string[], scopes: LearnedRule['scope'][]): string {
  return inAny(memory.rules, keys)
    .filter(({ scope, status, muted }) => scopes.includes(scope) && status === 'active' && !muted)
    .sort((a, b) => (b.hits ?? 1) - (a.hits ?? 1))
    .map(({ text }) => `- ${oneLine(text)}`)
    .join('\n');
}

function inAny<T extends { platform: string }>(items: T[] | undefined, platforms: string[]): T[] {
  return (items ?? []).filter(({ platform }) => platforms.includes(platform));
}

function cut(text: string): string {
  return text.slice(0, MAX_CHARS);
}

function blocks(...parts: string[]): string {
  return parts
    .filter(Boolean)
    .map((part) => `\n\n${part}`)
    .join('');
}
