// Writes a reply, or declines. The post was already found worth one.

import type { Written } from '../../engine/engine.ts';
import {
  type ChatMessage,
  earlierTexts,
  formatForPrompt,
  getByCategory,
  loadMemory,
  resetLlmStats,
} from '../../generation/generation.ts';
import type { XConfig } from '../../shared/shared.ts';
import {
  askForReply,
  type Occasion,
  replyInstructions,
  type Writing,
  writeEnveloped,
} from '../common/common.ts';
import { ownPostRules } from '../own-posts/prompt.ts';
import { countedLength, inCharacters } from './post-length.ts';

/**
 * Asks the model for a reply to one post and returns either the text or an empty text with a
 * reason. writeReply fits the instructions to the settings, then leaves the asking and the check
 * against these limits to writeEnveloped. Settings for a relationship add a wish and silence the
 * brand, while a post of the user's own brings extra rules and leaves out the product news.
 */
const LIMITS = { maxChars: 240, maxSentences: 2, lengthOf: (text: string) => countedLength(text) };

const WISHES = [
  'React to one specific detail or claim and name it.',
  `Never open with "the point about" or "it's all about". Never write "worth checking out", "exactly for this" or "this is what X solves".`,
];
const BEFORE_A_MESSAGE =
  'You may write to this person later. This reply has to help them even if you never do: do not mention your product, do not announce a message, and never ask them to follow back.';

/** An empty text when the model declines or breaks the style rules twice; the reason is for the user. */
export async function writeReply(work: Writing<XConfig>, occasion: Occasion): Promise<Written> {
  const { config, memoryFile } = work;
  const { relationshipSelection, ownedPostContext } = config;
  resetLlmStats(config);
  // A copy, so the caller's settings keep their brand mode. It serves the instructions only;
  // writeEnveloped still gets the original work.
  const own = relationshipSelection
    ? { ...work, config: { ...config, brandMentionMode: 'off' as const } }
    : work;
  // The limit of 240 is converted with the post being answered as the sample, since the reply does
  // not exist yet.
  const instructions = replyInstructions(own, 'twitter', occasion, {
    wishes: relationshipSelection ? [...WISHES, BEFORE_A_MESSAGE] : WISHES,
    facts: ownedPostContext ? [] : newsOf(memoryFile),
    maxChars: inCharacters(LIMITS.maxChars, occasion.text),
  });
  const messages: ChatMessage[] = [
    { role: 'system', content: instructions + ownPostRules(ownedPostContext) },
    askForReply(config, 'Tweet', occasion),
  ];
  const { text, reason, kind, violations, isUnusable } = await writeEnveloped(
    work,
    messages,
    LIMITS,
    `@${occasion.author}: ${occasion.text}`,
  );
  // Below the user's own post, the model's reason says whether the user has to answer.
  if (!text && ownedPostContext) return { text, reason, kind, isUnusable };
  // Any violation discards the text, even one that is otherwise complete, and the broken rules
  // become the reason. An empty text below the user's own post has returned before this, so its
  // reason and kind survive.
  return violations.length > 0
    ? { text: '', reason: `draft failed writing rules: ${violations.join('; ')}`, isUnusable }
    : { text, reason, kind };
}

function newsOf(memoryFile: string): string[] {
  const about = ['github-update', 'product-update'] as const;
  // Without news the result is an empty list, so the lead sentence never stands alone in the
  // prompt.
  const news = formatForPrompt(getByCategory(loadMemory(memoryFile), 'twitter', [...about], 3));
  const lead = 'Recent news about your product, to weave in only where the post is about the same thing:';
  return news ? [`${lead}\n${earlierTexts(news)}`] : [];
}
