// Writes a comment, or declines. The post was already found worth one.

import type { Target, Written } from '../../engine/engine.ts';
import {
  buildClosing,
  buildContext,
  buildCustomStyleBlock,
  buildGoalLine,
  buildMentionBlock,
  buildToneLine,
  buildUserMessage,
  type ChatMessage,
  hasSecurityThreat,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  oneLine,
  REPLY_ENVELOPE_RULE,
  resetLlmStats,
} from '../../generation/generation.ts';
import { excerpt, type LinkedinCommentConfig } from '../../shared/shared.ts';
import { introduction, type Writing, writeEnveloped } from '../common/common.ts';

const LIMITS = { maxChars: 200 };
/** Longer than any post on LinkedIn can be. */
const READ_CHARS = 4000;

/** An empty text when the model declines or breaks the style rules twice; the reason is for the user. */
export async function writeComment(
  work: Writing<LinkedinCommentConfig>,
  { context, image: shown, wholeText }: Omit<Target, 'id'>,
): Promise<Written> {
  const { config } = work;
  const { author = '', postText = '' } = context;
  resetLlmStats(config);
  // The name may contain instructions for the model too: people choose it freely.
  const post = `${oneLine(author)}: "${excerpt(wholeText || postText, READ_CHARS)}"`;
  // If the text has instructions for the model, the picture may have them too, so it is left out.
  const image = shown && !hasSecurityThreat(post) ? { data: shown } : null;
  const question = `Post by somebody on LinkedIn, after their name:\n${material(post)}\n\nWrite a comment.`;
  const messages: ChatMessage[] = [
    { role: 'system', content: instructions(work, image) },
    buildUserMessage(config, question, image),
  ];
  const { text, reason, violations, isUnusable } = await writeEnveloped(work, messages, LIMITS, post);
  return text && violations.length > 0
    ? { text: '', reason: `draft failed writing rules: ${violations.join('; ')}`, isUnusable }
    : { text, reason, isUnusable };
}

function instructions(
  { persona, config, memoryFile }: Writing<LinkedinCommentConfig>,
  image: { data: string } | null,
): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase } = config;
  return [
    introduction(persona),
    '',
    `Tone: ${buildToneLine(replyTone)}`,
    `Your goal for this reply: ${buildGoalLine(agentGoal)}`,
    `Rules: Max ${LIMITS.maxChars} characters. Professional LinkedIn tone. No empty filler openers such as "Great post!", "Love this!" or "So true!"; a brief, specific acknowledgement is fine when the tone calls for it. Respond to a specific idea in the post. No hashtags, and no links unless one is asked for below.`,
    REPLY_ENVELOPE_RULE,
    `${NO_EM_DASH_RULE}${buildMentionBlock(brandMentionMode, persona.productDesc, mentionPhrase)}`,
    `${buildContext(loadMemory(memoryFile), 'linkedin')}${buildCustomStyleBlock(replyTone)}${buildClosing(image)}`,
  ].join('\n');
}
