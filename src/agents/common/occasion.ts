// The post that a reply on a feed answers, as the model gets it.

import {
  buildUserMessage,
  type ChatMessage,
  type Engagement,
  formatEngagement,
  hasSecurityThreat,
  material,
} from '../../generation/generation.ts';
import type { CommonConfig, FeedConfig } from '../../shared/shared.ts';

export interface Occasion {
  author: string;
  text: string;
  image?: { data?: string } | null;
  engagement?: Engagement;
}

/** `kind` is what the site calls a post; `note` closes the question. */
export function askForReply(
  config: CommonConfig & FeedConfig,
  kind: 'Tweet' | 'Thread',
  { author, text, image, engagement }: Occasion,
  note = '',
): ChatMessage {
  const isOwn = Boolean(config.ownedPostContext?.postText);
  const counts = engagement ? formatEngagement(engagement) : '';
  const question = [
    `${isOwn ? 'Reply to your post by' : `${kind} by`} @${author}: ${material(`"${text}"`)}${counts && `\n${counts}`}`,
    isOwn ? 'Write your reply to them.' : 'Write a reply.',
  ];
  // What talks to the model in a post does so in its picture, too.
  return buildUserMessage(config, question.join('\n\n') + note, hasSecurityThreat(text) ? null : image);
}
