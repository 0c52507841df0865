// The shared parts of the prompts, written to be read as texts, and the readers of the answers that
// they ask for.

export {
  isRefusal,
  parseReplyEnvelope,
  parseTaggedBlock,
  REPLY_ENVELOPE_RULE,
  type ReplyEnvelope,
  type TaggedBlock,
} from './answers.ts';
export { communityRules, earlierTexts, MATERIAL_RULE, material, submissionRules } from './material.ts';
export { buildMentionBlock } from './mention.ts';
export {
  buildPickPrompt,
  buildSelectionContext,
  buildSelectionPrompt,
  type Candidate,
  type PickConfig,
  type PickPersona,
  type Prompt,
  parsePick,
  parseSelection,
} from './selection.ts';
export {
  buildCustomStyleBlock,
  buildGoalHint,
  buildGoalLine,
  buildToneLine,
  HONESTY_RULE,
  isPresetTone,
  NO_EM_DASH_RULE,
  VISION_SYSTEM_HINT,
} from './voice.ts';
