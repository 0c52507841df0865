// Asks the model for a reply on a feed: tells it who writes, in which style, and what is answered.

import type { Target } from '../../engine/engine.ts';
import {
  buildClosing,
  buildContext,
  buildCustomStyleBlock,
  buildGoalLine,
  buildMentionBlock,
  buildToneLine,
  buildUserMessage,
  type ChatMessage,
  type Engagement,
  formatEngagement,
  hasSecurityThreat,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  OWN_REPLY_ENVELOPE_RULE,
  productWhenAsked,
  REPLY_ENVELOPE_RULE,
} from '../../generation/generation.ts';
import type { CommonConfig, FeedConfig } from '../../shared/shared.ts';
import { introduction } from './styled-text.ts';
import type { Writing } from './work.ts';

/**
 * The system prompt for a reply. `wishes` are the site's own rules, `facts` what else the model should know,
 * `maxChars` is the length to ask for.
 */
export function replyInstructions(
  { persona, config, memoryFile }: Pick<Writing<FeedConfig>, 'persona' | 'config' | 'memoryFile'>,
  platform: 'twitter' | 'threads',
  occasion: Occasion,
  {
    wishes = [],
    facts = [],
    maxChars = 240,
  }: { wishes?: string[]; facts?: string[]; maxChars?: number } = {},
): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase } = config;
  const isOwn = isOnOwnPost(config);
  return [
    introduction(persona),
    '',
    `Tone: ${buildToneLine(replyTone)} Respectful always. Disagree with ideas, not people.`,
    `Your goal for this reply: ${buildGoalLine(agentGoal)}`,
    `Format: one or two short sentences, at most ${maxChars} characters. Lower case is fine. No semicolons, no lists, no hashtags, and no links unless one is asked for below.`,
    'Never open with nothing but approval, such as "100%" or "fascinating"; a brief, specific acknowledgement is fine when the tone calls for it. Do not restate what they said.',
    ...wishes,
    isOwn ? OWN_REPLY_ENVELOPE_RULE : REPLY_ENVELOPE_RULE,
    NO_EM_DASH_RULE,
    isOwn
      ? productWhenAsked(persona.productDesc)
      : buildMentionBlock(brandMentionMode, persona.productDesc, mentionPhrase).trim(),
    ...facts,
    `${buildContext(loadMemory(memoryFile), platform)}${buildCustomStyleBlock(replyTone)}${buildClosing(pictureOf(occasion))}`,
  ].join('\n');
}

/** The text of a post, as much as is known of it. */
export const textOf = ({ context, wholeText }: Pick<Target, 'context' | 'wholeText'>) =>
  wholeText || context.tweetText || context.postText || '';

export interface Occasion {
  author: string;
  text: string;
  image?: { data?: string } | null;
  engagement?: Engagement;
}

/** `kind` is what the site calls a post. `note` is added at the end of the question. */
export function askForReply(
  config: CommonConfig & FeedConfig,
  kind: 'Tweet' | 'Thread',
  occasion: Occasion,
  note = '',
): ChatMessage {
  const { author, text, engagement } = occasion;
  const isOwn = isOnOwnPost(config);
  const counts = engagement ? formatEngagement(engagement) : '';
  const question = [
    `${isOwn ? 'Reply to your post by' : `${kind} by`} @${author}: ${material(`"${text}"`)}${counts && `\n${counts}`}`,
    isOwn ? 'Write your reply to them.' : 'Write a reply.',
  ];
  return buildUserMessage(config, question.join('\n\n') + note, pictureOf(occasion));
}

/** If the text has instructions for the model, the picture may have them too, so it is left out. */
const pictureOf = ({ text, image }: Occasion) => (hasSecurityThreat(text) ? null : image);

const isOnOwnPost = ({ ownedPostContext }: FeedConfig) => Boolean(ownedPostContext?.postText);
