// Publishing texts from the user's accounts: the gate, which is the last check before sending, and the one
// function that sends.

export { confirmAccount, confirmedAccountOf } from './account.ts';
export { blockReasonAt, type Planned } from './block-reason-at.ts';
export { claimTarget } from './claims.ts';
export { adoptStates } from './earlier.ts';
export {
  createGate,
  type Gate,
  type GateOptions,
  limitReached,
  type OpenGate,
  PAUSED,
  PAUSED_SINCE,
  type SendTrigger,
  SIGNED_OUT,
  TEXT_OPEN,
} from './gate.ts';
export { createOpenTexts, type OpenTexts } from './open-texts.ts';
export { ownTexts } from './own-texts.ts';
export { ALREADY_ANSWERED, LEFT_TO_USER, MAY_BE_PUBLISHED, NO_ROOM, publishText } from './publish-text.ts';
export type { Answered, Publisher, Sent } from './publisher.ts';
export {
  ACCOUNT_RESTS,
  assertNoRest,
  isObjection,
  isSiteLimit,
  placeOfUnseen,
  type RestNow,
  recordIfSiteLimit,
  restFor,
  siteRestFor,
} from './rest.ts';
export { QUEUE_FULL } from './review.ts';
