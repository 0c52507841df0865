// For chats in which the user changes something: converts the chat for the model, and reads the data for the
// application from its answer.

import { type ChatTurn, isRecord } from '../../shared/shared.ts';
import { readJsonObject } from '../json.ts';
import type { ChatMessage } from '../llm/call.ts';
import { readLoosely } from '../loose-json.ts';
import { parseTaggedBlock } from './answers.ts';

const MAX_REPLIES = 4;

/** The chat in the form for the model. Includes the quick replies that it offered before. */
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
  /** The answer without the block. */
  rest: string;
  /** The block is unreadable, although the model believes that its change was made. */
  isBroken: boolean;
}

/**
 * The model's data for the application. Tolerates small mistakes in its JSON or tag. An object without a tag
 * only counts if it has no other fields than `members`.
 */
export function readBlock(answer: string, tag: string, members: string[] = []): Block {
  const { value, raw, cleanReply } = parseTaggedBlock(answer, tag);
  if (raw) {
    const read = value ?? readJsonObject(raw) ?? readLoosely(raw, '[') ?? null;
    return { value: inside(read, tag), rest: cleanReply, isBroken: read === null };
  }
  // Also matches "[TAG] {…}", and a tag without an end tag.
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

/** The data itself, if the model has put another tag or a list around it. */
function inside(value: unknown, tag: string): unknown {
  const only = Array.isArray(value) && value.length === 1 && isRecord(value[0]) ? value[0] : value;
  return (isRecord(only) && only[tag]) || only;
}

/** Separates the visible answer from the replies that the user can click instead of typing. */
export function readQuickReplies(answer: string): { reply: string; quickReplies: string[] } {
  const { value, rest } = readBlock(answer, 'QUICK_REPLIES');
  const texts = (Array.isArray(value) ? value : []).filter((text) => typeof text === 'string' && text.trim());
  return { reply: rest.trim(), quickReplies: texts.slice(0, MAX_REPLIES) };
}

/** Returns the answer. Throws a message for the user when it is empty. */
export function nonEmptyAnswer(answer: string): string {
  if (answer.trim()) return answer;
  throw new Error('The model answered, but with an empty text.');
}

/** The message for a proposed change that cannot be read. */
export const BROKEN_PROPOSAL =
  'Nothing is changed: the model gave its proposal in a form that cannot be read. Ask for it once more.';
