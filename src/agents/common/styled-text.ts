// Writes texts in the user's name that follow the style rules, and checks them before they are sent.

import { ownTexts } from '../../engine/engine.ts';
import {
  botchedParts,
  type ChatMessage,
  isRepeated,
  loadMemory,
  outgoingViolations,
  type StyleLimits,
  styleRetryInstruction,
  textOnly,
  validateReplyStyle,
} from '../../generation/generation.ts';
import type { ContextPersona } from '../../shared/shared.ts';
import { say, type Writing } from './work.ts';

/** The first line of every prompt for a text. */
export function introduction({ name, bio }: ContextPersona): string {
  return `You are ${[name, bio].filter(Boolean).join(' — ')}`;
}

/**
 * Asks for a text, and once more if it breaks the rules. Empty if it breaks them again, or if the model
 * declines. `read` extracts the
 * text from an answer. Limits that the user wrote into the tone replace the given ones. The text may only
 * name addresses and accounts from `known` and the user's settings, so instructions in a post cannot add any.
 */
export async function writeInStyle(
  work: Pick<Writing<{ replyTone: string }>, 'chat' | 'config' | 'persona' | 'emit' | 'memoryFile' | 'book'>,
  messages: ChatMessage[],
  limits: StyleLimits,
  read: (answer: string) => string,
  known: Known = {},
): Promise<string> {
  const { config } = work;
  const chat = textOnly(work.chat);
  const check = brokenRules(work, messages, limits, known);

  const first = await chat(messages, config);
  if (!first) return '';
  const text = read(first);
  const violations = check(text);
  if (violations.length === 0) return text;

  const second = await chat(
    [
      ...messages,
      { role: 'assistant', content: first },
      { role: 'user', content: styleRetryInstruction({ violations }) },
    ],
    config,
  );
  const rewritten = read(second);
  return check(rewritten).length === 0 ? rewritten : '';
}

/** What a text may name in addition to the user's settings. */
export interface Known {
  /** Parts that the application itself puts into the text. */
  added?: string[];
  /** The post that is answered, with its author. */
  answered?: string;
  /** The text was asked for with hashtags. */
  hashtags?: boolean;
}

/**
 * The posts in the model's answer that may be sent. If all of them break the rules, the model is told so and
 * asked once more.
 */
export async function writeUsable(
  work: Remembering,
  messages: ChatMessage[],
  write: (messages: ChatMessage[]) => Promise<string[]>,
  check: (text: string) => string[],
): Promise<string[]> {
  const judged = async (question: ChatMessage[]) => {
    const texts = (await write(question)).filter(Boolean);
    return texts.map((text) => ({ text, violations: [...check(text), ...saidBefore(work, text)] }));
  };
  const usable = (posts: Awaited<ReturnType<typeof judged>>) =>
    posts.filter(({ violations }) => violations.length === 0).map(({ text }) => text);
  const first = await judged(messages);
  if (first.length === 0 || usable(first).length > 0) return usable(first);
  const [{ text, violations }] = first;
  const again = styleRetryInstruction({ violations }, 'Output only what was asked for at first.');
  return usable(
    await judged([...messages, { role: 'assistant', content: text }, { role: 'user', content: again }]),
  );
}

type Talking = Pick<Writing<unknown>, 'config' | 'persona' | 'emit'>;

/**
 * What is wrong with an answer to these messages, for `styleRetryInstruction`; empty if it may be sent. The
 * rules are those of `writeInStyle`, for writers whose answers have another form.
 */
export function brokenRules(
  work: Talking & Remembering & { config: { replyTone: string } },
  messages: ChatMessage[],
  limits: StyleLimits,
  known: Known = {},
): (text: string) => string[] {
  return (text) => {
    const { violations, constraints } = validateReplyStyle(text, work.config.replyTone, limits);
    return [
      ...violations,
      ...forbiddenParts(work, messages, constraints, known)(text),
      ...saidBefore(work, text),
    ];
  };
}

type Remembering = Pick<Writing<unknown>, 'memoryFile' | 'book'>;
/** Enough for weeks; comparing with more would be slow. */
const MAX_EARLIER = 200;

/**
 * Whether this agent wrote the same text before, or another agent sent it to anybody. Returns the broken rule.
 * `others` are texts of the agent that its memory does not hold.
 */
export function saidBefore({ memoryFile, book }: Remembering, text: string, others: string[] = []): string[] {
  const written = loadMemory(memoryFile)
    .entries.slice(-MAX_EARLIER)
    .map(({ content }) => content);
  return isRepeated(text, [...written, ...others, ...book.latestTexts(MAX_EARLIER)])
    ? ['you wrote the same text before']
    : [];
}

/**
 * The checks of `brokenRules` that apply to every text: no links or accounts of strangers, no repeated
 * instructions, nothing garbled.
 */
export function forbiddenParts(
  work: Talking,
  messages: ChatMessage[],
  limits: StyleLimits = {},
  { added = [], answered, hashtags }: Known = {},
): (text: string) => string[] {
  const instructions = messages.find(({ role }) => role === 'system')?.content;
  const rules = {
    allowed: [...ownTexts(work), ...added],
    instructions: String(instructions ?? ''),
    limits,
    answered,
    hashtags,
  };
  const told = messages
    .flatMap(({ content }) =>
      typeof content === 'string' ? content : content.map((part) => 'text' in part && part.text),
    )
    .join('\n');
  const occasion = { answered, own: rules.allowed, told, name: work.persona.name };
  return (text) => {
    const strange = [...outgoingViolations(text, rules), ...botchedParts(text, occasion)];
    if (strange.length > 0) say(work, `Held a draft back: ${strange.join('; ')}.`, 'warn');
    return strange;
  };
}
