// Writes a reply, or declines. Whether the post is worth one was decided before.

import {
  buildContext,
  buildCustomStyleBlock,
  buildGoalLine,
  buildMentionBlock,
  buildToneLine,
  type ChatMessage,
  earlierTexts,
  formatForPrompt,
  getByCategory,
  loadMemory,
  NO_EM_DASH_RULE,
  REPLY_ENVELOPE_RULE,
  resetLlmStats,
  VISION_SYSTEM_HINT,
} from '../../generation/generation.ts';
import type { XConfig } from '../../shared/shared.ts';
import { askForReply, introduction, type Occasion, type Writing, writeEnveloped } from '../common/common.ts';
import { ownPostRules } from '../own-posts/prompt.ts';

const LIMITS = { maxChars: 240, maxSentences: 2 };

const BEFORE_A_MESSAGE =
  'You may write to this person later. This reply has to help them even if you never do: do not mention your product, do not announce a message, and never ask them to follow back.';

/** An empty text when the model declines or breaks the style rules twice; the reason is for the user. */
export async function writeReply(
  work: Writing<XConfig>,
  occasion: Occasion,
): Promise<{ text: string; reason: string }> {
  const { config } = work;
  resetLlmStats(config);
  const messages: ChatMessage[] = [
    { role: 'system', content: instructions(work) },
    askForReply(config, 'Tweet', occasion),
  ];
  const { text, reason, violations } = await writeEnveloped(work, messages, LIMITS);
  return violations.length > 0
    ? { text: '', reason: `draft failed writing rules: ${violations.join('; ')}` }
    : { text, reason };
}

function instructions({ persona, config, memoryFile }: Writing<XConfig>): string {
  const { replyTone, agentGoal, brandMentionMode, mentionPhrase, ownedPostContext } = config;
  const memory = loadMemory(memoryFile);
  const news = formatForPrompt(getByCategory(memory, 'twitter', ['github-update', 'product-update'], 3));
  return [
    introduction(persona),
    '',
    `Tone: ${buildToneLine(replyTone)} Respectful always. Disagree with ideas, not people.`,
    `Your goal for this reply: ${buildGoalLine(agentGoal)}`,
    'Format: one or two short sentences, at most 240 characters. Lower case is fine. No em dashes, no semicolons, no lists.',
    'React to one specific detail or claim and name it. Do not restate the post.',
    'Never open with nothing but approval, such as "100%" or "fascinating"; a brief, specific acknowledgement is fine when the tone calls for it.',
    `Never open with "that bottleneck is", "the point about", "seeing these" or "it's all about". Never write "worth checking out", "exactly for this" or "this is what X solves".`,
    'When the reply sounds like one that you wrote before, start again from scratch.',
    ...(config.relationshipSelection ? [BEFORE_A_MESSAGE] : []),
    REPLY_ENVELOPE_RULE,
    `${NO_EM_DASH_RULE}${buildMentionBlock(brandMentionMode, persona.productDesc, mentionPhrase)}`,
    ...(news && !ownedPostContext
      ? [
          `Recent news about your product, to weave in only where the post is about the same thing:\n${earlierTexts(news)}`,
        ]
      : []),
    `${buildContext(memory, 'twitter')}${buildCustomStyleBlock(replyTone)}${VISION_SYSTEM_HINT}${ownPostRules(ownedPostContext)}`,
  ].join('\n');
}
