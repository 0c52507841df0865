// The shared parts of the prompts, and the functions that read the answers to them.

export {
  OWN_REPLY_ENVELOPE_RULE,
  parseReplyEnvelope,
  parseTaggedBlock,
  REPLY_ENVELOPE_RULE,
  type ReplyEnvelope,
  readHeaded,
  UNREADABLE_MODEL,
  UNUSABLE_TEXT,
  UnreadableAnswer,
  USELESS_MODEL,
  withoutFence,
} from './answers.ts';
export { BROKEN_PROPOSAL, nonEmptyAnswer, readBlock, readQuickReplies, turnsOf } from './chat.ts';
export { communityRules, earlierTexts, material, submissionRules } from './material.ts';
export { buildMentionBlock, productWhenAsked } from './mention.ts';
export { editedText, markdownText, plainText } from './plain-text.ts';
export { readScore, scoreIn } from './scores.ts';
export {
  assertChoice,
  buildPickPrompt,
  buildSelectionContext,
  buildSelectionPrompt,
  type Candidate,
  type PickConfig,
  type PickPersona,
  POLITICAL,
  POLITICAL_LINE,
  type Prompt,
  parsePick,
  parseSelection,
  politicalIn,
} from './selection.ts';
export { textOnly } from './text-only.ts';
export {
  buildClosing,
  buildCustomStyleBlock,
  buildGoalHint,
  buildGoalLine,
  buildToneLine,
  HONESTY_RULE,
  isPresetTone,
  NO_CLAIMS_RULE,
  NO_EM_DASH_RULE,
  NO_VERDICT_RULE,
  POST_LANGUAGE_RULE,
} from './voice.ts';
