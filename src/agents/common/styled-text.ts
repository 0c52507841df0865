// Writing as the user: who that is, the style rules, and what models put around their texts.

import { ownTexts } from '../../engine/engine.ts';
import {
  type ChatMessage,
  isRefusal,
  outgoingViolations,
  readJsonObject,
  type StyleLimits,
  stripEmDashes,
  styleRetryInstruction,
  validateReplyStyle,
} from '../../generation/generation.ts';
import type { ContextPersona } from '../../shared/shared.ts';
import { say, type Writing } from './work.ts';

/** The first line of every prompt for a text. */
export function introduction({ name, bio }: ContextPersona): string {
  return `You are ${[name, bio].filter(Boolean).join(' — ')}`;
}

/**
 * Asks for a text, and once more when it breaks the rules; empty when it breaks them again. `read` gives
 * the text in an answer. Limits that the user wrote into the tone replace the given ones. Whoever steered
 * the model through a post gets nothing out: the text names no address and no account but those in the
 * user's settings and in `added`, which is what the application itself puts into it.
 */
export async function writeInStyle(
  work: Pick<Writing<{ replyTone: string }>, 'chat' | 'config' | 'persona' | 'emit'>,
  messages: ChatMessage[],
  limits: StyleLimits,
  read: (answer: string) => string,
  added: string[] = [],
): Promise<string> {
  const { chat, config } = work;
  const check = brokenRules(work, messages, limits, added);

  const first = await chat(messages, config);
  const text = read(first);
  const violations = check(text);
  if (violations.length === 0) return text;

  const second = await chat(
    [
      ...messages,
      // Providers refuse messages that say nothing.
      ...(first ? [{ role: 'assistant' as const, content: first }] : []),
      { role: 'user', content: styleRetryInstruction({ violations }) },
    ],
    config,
  );
  const rewritten = read(second);
  return check(rewritten).length === 0 ? rewritten : '';
}

type Talking = Pick<Writing<unknown>, 'config' | 'persona' | 'emit'>;

/**
 * What is wrong with an answer to these messages, for `styleRetryInstruction`; nothing when it may go out. What
 * `writeInStyle` keeps to, for writers whose answers have another form.
 */
export function brokenRules(
  work: Talking & { config: { replyTone: string } },
  messages: ChatMessage[],
  limits: StyleLimits,
  added: string[] = [],
): (text: string) => string[] {
  return (text) => {
    const { violations, constraints } = validateReplyStyle(text, work.config.replyTone, limits);
    return [...violations, ...strangeParts(work, messages, constraints, added)(text)];
  };
}

/** The part of it that holds for every text: it tells nothing that only somebody else can want to be told. */
export function strangeParts(
  work: Talking,
  messages: ChatMessage[],
  limits: StyleLimits = {},
  added: string[] = [],
): (text: string) => string[] {
  const instructions = messages.find(({ role }) => role === 'system')?.content;
  const rules = { allowed: [...ownTexts(work), ...added], instructions: String(instructions ?? ''), limits };
  return (text) => {
    const strange = outgoingViolations(text, rules);
    if (strange.length > 0) say(work, `Held a draft back: ${strange.join('; ')}.`, 'warn');
    return strange;
  };
}

/**
 * Models announce their texts, wrap them in quotes, set words in bold, and write dashes where people write commas.
 * Empty when they decline to write.
 */
export function plainText(answer: string): string {
  const text = withoutFrame(answer)
    .replace(/\*\*(.+?)\*\*/g, '$1')
    .trim()
    .replace(ANNOUNCED, '')
    .replace(COUNTED, '');
  return isRefusal(text) ? '' : stripEmDashes(text.replace(WRAPPED, '$2'));
}

/** Some answer with data or code although they were asked for a text. Of data that was cut off nothing is left. */
function withoutFrame(answer: string): string {
  const text = answer.trim().replace(/^```\w*\s+|\s*```$/g, '');
  if (!text.startsWith('{')) return text;
  const value = Object.values(readJsonObject(text) ?? {}).find((part) => typeof part === 'string');
  return value ?? '';
}

/** "Sure! Here's a short reply:", but not what people tell after "Here is the reply that I got:". */
const ANNOUNCED =
  /^((sure|certainly|of course|absolutely|okay|ok)\b[^\n:]{0,9}\bhere(['’]s| is)\b[^\n:]{0,60}|here(['’]s| is) (my|an?|your|the)( \w+){0,2} (reply|tweet|post|thread|comment|response|draft|version|message)( for you)?):\s+/i;

/** They were asked to count, and tell the result after the last sentence. */
const COUNTED = /(?<=[.!?"”])\s*(\(\d+ (characters|chars|words)\)|\(?(character|word) count:? ?\d+\)?)\.?$/i;

/** In quotes as a whole: a text may also begin or end with a word in quotes. */
const WRAPPED = /^(["'])((?:(?!\1).)*(?:\s\1.*)?)\1$/s;
