// Writes posts: on a topic, if possible with news about it, or on what the user has just released.

import type { Subject } from '../../engine/engine.ts';
import {
  buildContext,
  type ChatMessage,
  HONESTY_RULE,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  POST_LANGUAGE_RULE,
  resetLlmStats,
  textOnly,
} from '../../generation/generation.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import {
  askForVersions,
  forbiddenParts,
  introduction,
  linkRule,
  plainText,
  readVersions,
  type Writing,
  writeUsable,
} from '../common/common.ts';
import { CHAR_LIMIT, clamp, RESEARCH_LIMIT, withinLimit } from './fitting.ts';

/**
 * Turns a subject into finished post texts by way of a system message, a question and the model's
 * answer. A single post is written through withinLimit, whose note is added to the question;
 * several versions come from one call and are each cut to the limit. Both ways clean the text with
 * plainText, and writeUsable runs them with the check from forbiddenParts.
 */
const TOKENS_PER_VERSION = 220;
const MORE_TOKENS = 120;

/** Finished posts, without a link. Fewer posts, or none, if the model returns nothing usable. */
export async function writePosts(
  work: Writing<ThreadsConfig>,
  subject: Subject,
  versions: number,
): Promise<string[]> {
  const { config } = work;
  const chat = textOnly(work.chat);
  resetLlmStats(config);
  // A subject with a research address gets its own limit, because the caller may add a space and
  // that address, and the sum must still stay within CHAR_LIMIT.
  const limit = subject.research?.url ? RESEARCH_LIMIT : CHAR_LIMIT;
  const messages = prompt(work, subject, { limit, versions });
  const write = async (question: ChatMessage[]) =>
    versions > 1
      ? writeVersions({ chat, config }, question, { limit, versions })
      : [await withinLimit(async (note) => plainText(await chat(withNote(question, note), config)), limit)];
  return writeUsable(work, messages, write, forbiddenParts(work, messages));
}

/** Adds the note to the last message, which is the question. */
function withNote(messages: ChatMessage[], note: string): ChatMessage[] {
  // Builds a new list and a new last message, so the original question stays unchanged and notes
  // from several attempts do not pile up.
  return messages.map((message, place) =>
    place === messages.length - 1 ? { ...message, content: message.content + note } : message,
  );
}

async function writeVersions(
  { chat, config }: Pick<Writing<ThreadsConfig>, 'chat' | 'config'>,
  messages: ChatMessage[],
  { limit, versions }: { limit: number; versions: number },
): Promise<string[]> {
  // Grows with the number of versions: three get 220 * 3 + 120 = 780 tokens, shared by one answer.
  const maxTokens = TOKENS_PER_VERSION * versions + MORE_TOKENS;
  const answer = await chat(messages, config, { maxTokens });
  // Versions share one answer, so there is no length note for a single one; each goes through
  // clamp instead.
  return readVersions(answer, versions).map((text) => clamp(plainText(text), limit));
}

function prompt(
  { persona, config, memoryFile }: Writing<ThreadsConfig>,
  { topic, changes, research }: Subject,
  { limit, versions }: { limit: number; versions: number },
): ChatMessage[] {
  // Only an explicit false leaves the link out; an unset option keeps it. The same condition
  // decides in post whether the address is added, so the two must change together.
  const link = config.includeResearchUrl === false ? undefined : research?.url;
  const system = [
    introduction(persona),
    '',
    `You write a single Threads post. It has at most ${limit} characters: count them before you answer.`,
    changes
      ? 'You share a real update from your own work and sound like a builder who is glad about what just shipped. Friendly but direct.'
      : 'An opinionated take, friendly but direct, from a real person with a strong point of view. No product mention unless it fits naturally.',
    'No hashtags, no exclamation marks, no URLs. Never "game-changer", "revolutionary" or "fascinating".',
    HONESTY_RULE,
    POST_LANGUAGE_RULE,
    'Output only the text of the post.',
    NO_EM_DASH_RULE,
    ...(research?.summary && !changes
      ? [
          `\nWhat's trending right now in this space:\n${material(research.summary)}\nWrite a timely, grounded take on it. Do not quote sources. ${linkRule(link)}`,
        ]
      : []),
  ];
  // Changes take precedence over the topic. The system message follows the same choice and then
  // leaves the research out.
  const question = changes
    ? `Write a Threads post about this recent work:\n${material(changes)}`
    : `Write a Threads post on this topic: "${topic}"`;
  const learned = buildContext(loadMemory(memoryFile), 'threads');
  return [
    { role: 'system', content: `${system.join('\n')}${learned}${askForVersions(versions)}` },
    { role: 'user', content: question },
  ];
}
