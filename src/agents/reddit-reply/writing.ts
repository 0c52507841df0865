// Writes the reply.

import {
  buildContext,
  buildCustomStyleBlock,
  buildGoalLine,
  buildMentionBlock,
  buildToneLine,
  buildUserMessage,
  type ChatMessage,
  loadMemory,
  material,
  NO_EM_DASH_RULE,
  resetLlmStats,
  stripEmDashes,
  VISION_SYSTEM_HINT,
} from '../../generation/generation.ts';
import type { RedditReplyConfig } from '../../shared/shared.ts';
import { type Writing, writeInStyle } from '../common/common.ts';

export interface Occasion {
  /** Title and text. */
  post: string;
  /** The comment to answer; without one the answer goes to the post. */
  comment?: string;
  /** The product may be named, if the agent's settings allow it at all. */
  mayMention: boolean;
  image?: { data: string } | null;
  subredditRules?: string;
  otherComments?: string[];
}

/** Empty when the model breaks the style rules twice. Throws when it cannot be reached. */
export async function writeReply(work: Writing<RedditReplyConfig>, occasion: Occasion): Promise<string> {
  const { config, memoryFile } = work;
  resetLlmStats(config);
  const messages: ChatMessage[] = [
    { role: 'system', content: instructions(work, occasion, buildContext(loadMemory(memoryFile), 'reddit')) },
    buildUserMessage(config, describe(occasion), occasion.image),
  ];
  return writeInStyle(work, messages, { maxSentences: 3 }, cleaned);
}

/** Whether a text names the product: by the phrase that the user chose for it, else by its web address. */
export function mentionsProduct(
  text: string,
  { productDesc = '', mentionPhrase = '' }: { productDesc?: string; mentionPhrase?: string },
): boolean {
  const address = /\b[a-z\d-]+\.(com|io|ai|co|app|dev|net|org|xyz|sh|gg)\b/i.exec(productDesc)?.[0];
  const name = mentionPhrase.trim() || address;
  return name !== undefined && text.toLowerCase().includes(name.toLowerCase());
}

function instructions(
  { persona, config }: Writing<RedditReplyConfig>,
  { comment, mayMention }: Occasion,
  learned: string,
): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase } = config;
  return [
    `You are ${persona.name} — ${persona.bio}`,
    '',
    `Tone: ${buildToneLine(replyTone)}`,
    `Your goal for this reply: ${buildGoalLine(agentGoal)}`,
    'Format: 1 to 3 sentences MAX. Shorter is almost always better. No hashtags. No emojis. Lowercase fine. Avoid empty openers like "Hey", "Great question", "I hope this helps".',
    'Lead with substance. Never open with a product. Sound like a real Redditor dashing off a quick reply.',
    ...(comment
      ? []
      : [
          'You are answering the original poster directly, as a top-level comment. Address what they actually asked. Do not refer to other commenters or to "this thread".',
        ]),
    buildMentionBlock(mayMention ? brandMentionMode : 'off', persona.productDesc, mentionPhrase),
    'Output ONLY the reply text.',
    `${NO_EM_DASH_RULE}${learned}${buildCustomStyleBlock(replyTone)}${VISION_SYSTEM_HINT}`,
  ].join('\n');
}

function describe({ post, comment, subredditRules, otherComments = [] }: Occasion): string {
  const context = comment
    ? `Post:\n${material(post.slice(0, 300))}\n\nReplying to this comment:\n${material(comment.slice(0, 400))}`
    : `You are leaving a top-level comment on this post, replying to the original poster directly:\n${material(post.slice(0, 600))}`;
  const rules =
    subredditRules &&
    `Subreddit rules (respect them — do not break any, and match the community's norms):\n${material(subredditRules)}`;
  const others =
    otherComments.length > 0 &&
    `Other comments in this thread (for context only — do NOT reply to these):\n${material(otherComments.map((text) => `- ${text}`).join('\n'))}`;
  return `Context:\n---\n${[context, rules, others].filter(Boolean).join('\n\n')}\n---\n\nWrite the reply.`;
}

function cleaned(answer: string): string {
  const plain = answer
    .replace(/\*\*(.+?)\*\*/g, '$1')
    .trim()
    .replace(/^["']|["']$/g, '');
  return stripEmDashes(plain);
}
