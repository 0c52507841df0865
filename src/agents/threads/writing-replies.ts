// Writes a reply, or declines. The post was already found worth one.

import type { Written } from '../../engine/engine.ts';
import {
  type ChatMessage,
  parseReplyEnvelope,
  type ReplyEnvelope,
  resetLlmStats,
  styleRetryInstruction,
} from '../../generation/generation.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import {
  askForReply,
  forbiddenParts,
  type Occasion,
  plainText,
  replyInstructions,
  saidBefore,
  type Writing,
} from '../common/common.ts';
import { ownPostRules } from '../own-posts/prompt.ts';
import { CHAR_LIMIT, withinLimit } from './fitting.ts';

/** An empty text when the model declines; the reason is for the user. */
export async function writeReply(work: Writing<ThreadsConfig>, occasion: Occasion): Promise<Written> {
  const { chat, config } = work;
  resetLlmStats(config);
  const instructions = replyInstructions(work, 'threads', occasion) + ownPostRules(config.ownedPostContext);
  // Builds the question anew for each attempt. The instructions stay the same, and only the note
  // differs.
  const ask = (note = ''): ChatMessage[] => [
    { role: 'system', content: instructions },
    askForReply(config, 'Thread', occasion, note),
  ];
  const answered = `@${occasion.author}: ${occasion.text}`;
  const check = forbiddenParts(work, ask(), {}, { answered });
  const write = async (wish = '') => {
    // Kept outside the callback because withinLimit returns only the text. After several attempts
    // it holds the envelope of the last one.
    let envelope: ReplyEnvelope | undefined;
    const text = await withinLimit(async (note) => {
      envelope = parseReplyEnvelope(await chat(ask(wish + note), config));
      return plainText(envelope.reply);
    }, CHAR_LIMIT);
    // An empty text with a readable envelope means that the model declined: nothing counts as
    // strange, so it is not asked again. An unreadable answer puts its reason on the list and does
    // cause another attempt.
    const { reason = '', kind, isUnreadable } = envelope ?? {};
    const unread = isUnreadable ? [reason] : [];
    return { text, reason, kind, strange: text ? [...check(text), ...saidBefore(work, text)] : unread };
  };

  let reply = await write();
  // There is one more attempt at most, and it is told what was wrong with the first.
  if (reply.strange.length > 0) {
    const { strange: violations } = reply;
    reply = await write(`\n\n${styleRetryInstruction({ violations }, 'Return ONLY the JSON object.')}`);
  }
  const { text, reason, kind, strange } = reply;
  // If the second attempt has faults too, its text is dropped and the faults become the reason.
  return strange.length > 0
    ? { text: '', reason: strange.join('; '), kind, isUnusable: true }
    : { text, reason, kind };
}
