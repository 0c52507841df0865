// Where the user changes something by talking about it: how the conversation reaches the model, and how the blocks for
// the application are read out of its answer.

import { type ChatTurn, isRecord } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';
import type { ChatMessage } from '../llm/call.ts';
import { readLoosely } from '../loose-json.ts';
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

export interface Block {
  value: unknown;
  /** The text without it. */
  rest: string;
  /** The model handed something over that nobody can read, and believes that it is done. */
  isBroken: boolean;
}

/**
 * What the model hands over, also when its JSON or its tag is a little untidy. An object without any tag is taken for it
 * where it has none but these `members`.
 */
export function readBlock(answer: string, tag: string, members: string[] = []): Block {
  const { value, raw, cleanReply } = parseTaggedBlock(answer, tag);
  if (raw) {
    const read = value ?? readJsonObject(raw) ?? readLoosely(raw, '[') ?? null;
    return { value: inside(read, tag), rest: cleanReply, isBroken: read === null };
  }
  // "[TAG] {…}", or a tag without its end.
  const mark = new RegExp(`(?:\`\`\`\\w*\\s*)?[<[\`*]*${tag}[>\\]*:\\s]*(?=\\{)`).exec(answer);
  if (mark) {
    const read = readJsonObject(answer.slice(mark.index));
    return { value: inside(read, tag), rest: answer.slice(0, mark.index).trim(), isBroken: read === null };
  }
  const bare = readJsonObject(answer);
  const names = Object.keys(bare ?? {});
  if (names.length === 0 || !names.every((name) => members.includes(name))) {
    return { value: null, rest: cleanReply, isBroken: false };
  }
  const [before, after] = [answer.slice(0, answer.indexOf('{')), answer.slice(answer.lastIndexOf('}') + 1)];
  const rest = `${before.replace(/```\w*\s*$/, '')}${after.replace(/^\s*```/, '')}`.trim();
  return { value: bare, rest, isBroken: false };
}

/** Some put the tag into the data as well, or a list around it. */
function inside(value: unknown, tag: string): unknown {
  const only = Array.isArray(value) && value.length === 1 && isRecord(value[0]) ? value[0] : value;
  return (isRecord(only) && only[tag]) || only;
}

/** The visible answer, and what the user can tap in place of typing. */
export function readQuickReplies(answer: string): { reply: string; quickReplies: string[] } {
  const { value, rest } = readBlock(answer, 'QUICK_REPLIES');
  const texts = (Array.isArray(value) ? value : []).filter((text) => typeof text === 'string' && text.trim());
  return { reply: rest.trim(), quickReplies: texts.slice(0, MOST_REPLIES) };
}

/** Throws a sentence for the user when a model says nothing at all. */
export function spoken(answer: string): string {
  if (answer.trim()) return answer;
  throw new Error('The model answered, but with an empty text.');
}

/** For the user, where a change is proposed in a form that nobody can read. */
export const BROKEN_PROPOSAL =
  'Nothing is changed: the model gave its proposal in a form that cannot be read. Ask for it once more.';
