// Writes a reply, or declines. Whether the post is worth one was decided before.

import {
  buildContext,
  buildCustomStyleBlock,
  buildGoalLine,
  buildMentionBlock,
  buildToneLine,
  type ChatMessage,
  loadMemory,
  NO_EM_DASH_RULE,
  parseReplyEnvelope,
  REPLY_ENVELOPE_RULE,
  resetLlmStats,
  VISION_SYSTEM_HINT,
} from '../../generation/generation.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import {
  askForReply,
  introduction,
  type Occasion,
  plainText,
  strangeParts,
  type Writing,
} from '../common/common.ts';
import { ownPostRules } from '../own-posts/prompt.ts';
import { CHAR_LIMIT, withinLimit } from './fitting.ts';

/** An empty text when the model declines; the reason is for the user. */
export async function writeReply(
  work: Writing<ThreadsConfig>,
  occasion: Occasion,
): Promise<{ text: string; reason: string }> {
  const { chat, config } = work;
  resetLlmStats(config);
  const ask = (note = ''): ChatMessage[] => [
    { role: 'system', content: instructions(work) },
    askForReply(config, 'Thread', occasion, note),
  ];
  let reason = '';
  const text = await withinLimit(async (note) => {
    const envelope = parseReplyEnvelope(await chat(ask(note), config));
    reason = envelope.reason;
    return plainText(envelope.reply);
  }, CHAR_LIMIT);
  const strange = text ? strangeParts(work, ask())(text) : [];
  return strange.length > 0 ? { text: '', reason: strange.join('; ') } : { text, reason };
}

function instructions({ persona, config, memoryFile }: Writing<ThreadsConfig>): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase, ownedPostContext } = config;
  return [
    introduction(persona),
    '',
    `Tone: ${buildToneLine(replyTone)} Respectful always. Disagree with ideas not people.`,
    `Your goal for this reply: ${buildGoalLine(agentGoal)}`,
    'Format: one or two short sentences, at most 240 characters. Lower case is fine. No em dashes, no semicolons, no lists.',
    'Never open with nothing but approval, such as "100%" or "fascinating"; a brief, specific acknowledgement is fine when the tone calls for it. Do not restate what they said.',
    REPLY_ENVELOPE_RULE,
    `${NO_EM_DASH_RULE}${buildMentionBlock(brandMentionMode, persona.productDesc, mentionPhrase)}`,
    `${buildContext(loadMemory(memoryFile), 'threads')}${buildCustomStyleBlock(replyTone)}${VISION_SYSTEM_HINT}${ownPostRules(ownedPostContext)}`,
  ].join('\n');
}
