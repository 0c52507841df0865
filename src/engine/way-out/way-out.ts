// Publishing texts from the user's accounts: the gate, which is the last check before sending, and the one
// function that sends.

export { confirmAccount } from './account.ts';
export { ALREADY_ANSWERED, bringOut, LEFT_TO_USER, MAY_BE_OUT } from './bring-out.ts';
export { claimTarget } from './claims.ts';
export { adoptStates } from './earlier.ts';
export {
  AGENT_PAUSED,
  createGate,
  type Gate,
  type GateOptions,
  limitReached,
  type OpenGate,
  PAUSED,
  SIGNED_OUT,
  TEXT_OPEN,
  type Way,
} from './gate.ts';
export { heldThen } from './held-then.ts';
export { createOpenTexts, type OpenTexts } from './open-texts.ts';
export type { Answered, Outlet, Sent } from './outlet.ts';
export { ownTexts } from './own-texts.ts';
export {
  ACCOUNT_RESTS,
  askForRest,
  heedSite,
  isSiteLimit,
  type RestNow,
  restFor,
  siteRestFor,
} from './rest.ts';
