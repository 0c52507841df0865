// Where the user changes something by talking about it: how the conversation reaches the model, and how the blocks for
// the application are read out of its answer.

import type { ChatTurn } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';
import type { ChatMessage } from '../llm/call.ts';
import { parseTaggedBlock } from './answers.ts';

const MOST_REPLIES = 4;

/** Whoever did not speak as the user was the assistant, who is told again what it offered. */
export function turnsOf(history: ChatTurn[] | undefined): ChatMessage[] {
  return (Array.isArray(history) ? history : [])
    .filter((turn) => typeof turn?.content === 'string')
    .map(({ role, content, quickReplies }) => {
      if (role === 'user') return { role, content };
      const offered = quickReplies?.length
        ? `\n<QUICK_REPLIES>${JSON.stringify(quickReplies)}</QUICK_REPLIES>`
        : '';
      return { role: 'assistant', content: content + offered };
    });
}

/** An object that the model hands over, also when its JSON is a little untidy; and the text without it. */
export function readBlock(answer: string, tag: string): { value: unknown; rest: string } {
  const { value, raw, cleanReply } = parseTaggedBlock(answer, tag);
  return { value: value ?? (raw ? readJsonObject(raw) : null), rest: cleanReply };
}

/** The visible answer, and what the user can tap in place of typing. */
export function readQuickReplies(answer: string): { reply: string; quickReplies: string[] } {
  const { value, rest } = readBlock(answer, 'QUICK_REPLIES');
  const texts = (Array.isArray(value) ? value : []).filter((text) => typeof text === 'string' && text.trim());
  return { reply: rest.trim(), quickReplies: texts.slice(0, MOST_REPLIES) };
}
