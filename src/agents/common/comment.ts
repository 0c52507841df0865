// Writes a comment below somebody else's post, for the agents on Instagram and Facebook.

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
  plainText,
  resetLlmStats,
  type StyleLimits,
} from '../../generation/generation.ts';
import type { CommonConfig, FacebookConfig, InstagramConfig } from '../../shared/shared.ts';
import { introduction, writeInStyle } from './styled-text.ts';
import type { Writing } from './work.ts';

export interface CommentedPost {
  site: 'Instagram' | 'Facebook';
  /** The post's author, as the site names people, and how the post was found if that helps. */
  by: string;
  text: string;
  image?: { data?: string } | null;
  /** Completes the prompt's line "Context: commenting ...". */
  occasion: string;
  /** The limits that a comment must keep. */
  limits: StyleLimits & { maxChars: number };
  /** The length that the model is asked for, if it is shorter than `limits` allow. */
  askedChars?: number;
}

type CommentConfig = CommonConfig &
  Pick<InstagramConfig | FacebookConfig, 'replyTone' | 'agentGoal' | 'brandMentionMode' | 'mentionPhrase'>;

/** Returns an empty text if the model declines, or breaks the style rules twice. */
export function writeComment(work: Writing<CommentConfig>, post: CommentedPost): Promise<string> {
  const { config } = work;
  const { site, by, text, limits } = post;
  resetLlmStats(config);
  // The name may contain instructions for the model too: people choose it freely.
  const read = `${by}: "${text}"`;
  // If the text has instructions for the model, the picture may have them too, so it is left out.
  const image = hasSecurityThreat(read) ? null : post.image;
  const question = `${site} post by somebody, after their name:\n${material(read)}\n\nWrite a comment.`;
  const messages: ChatMessage[] = [
    { role: 'system', content: instructions(work, { ...post, image }) },
    buildUserMessage(config, question, image),
  ];
  return writeInStyle(work, messages, limits, plainText, { answered: read });
}

function instructions(
  { persona, config, memoryFile }: Writing<CommentConfig>,
  { site, occasion, image, limits, askedChars = limits.maxChars }: CommentedPost,
): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase } = config;
  return [
    introduction(persona),
    '',
    `You leave ${site} comments like a real person who actually read the post.`,
    `Context: commenting ${occasion}`,
    '',
    `Tone: ${buildToneLine(replyTone)} Respectful always. React to the idea or situation, not the person.`,
    `Your goal for this comment: ${buildGoalLine(agentGoal)}`,
    '',
    'Rules (STRICT):',
    `- 1-2 sentences. Hard max ${askedChars} characters total.`,
    '- Lowercase is fine. Casual punctuation. No emojis. No hashtags, and no URLs unless one is asked for below.',
    '- Never start with "great", "love this", "amazing", "wow", "so true" or "this is".',
    "- Don't compliment the person and don't restate the post: react to a SPECIFIC detail in it.",
    '- Output ONLY the comment. Nothing else.',
    `- ${NO_EM_DASH_RULE}${buildMentionBlock(brandMentionMode, persona.productDesc, mentionPhrase)}`,
    `${buildContext(loadMemory(memoryFile), site.toLowerCase())}${buildCustomStyleBlock(replyTone)}${buildClosing(image)}`,
  ].join('\n');
}
