// The steps shared by all agents that look for people and draft a first message to them: who may be written
// to, how well a person fits, what the message says, and how it is stored for the user. Each agent itself
// knows where people are found on its site, and what their profiles look like. `x-dm` is a good example.

export { approach } from './deciding.ts';
export { draftMessage, unlessModelFails } from './drafting.ts';
export {
  type FailureKind,
  recordFailure,
  retriedLast,
  retryRecentFailures,
  sayUntilNextRun,
} from './failures.ts';
export { fileDraft } from './filing.ts';
export { askForFit, type Fit, fitScale, POLITICAL_FIELD } from './fit.ts';
export { heuristicScore, icpText, icpTokens } from './ideal-customer.ts';
export {
  createFilter,
  isOpen,
  isPostponed,
  judge,
  type PeopleFilter,
  recordUnread,
  wasUnread,
} from './known.ts';
export { outreachOf } from './outreach-agent.ts';
export { directMessages, type Judgement, type MessageDetails, type People } from './people.ts';
export { NO_PAGES_LEFT, processCandidates, type Verdict } from './process-candidates.ts';
export { pauseNow, roomForDrafts } from './room.ts';
export { askWhomToKeep } from './shortlist.ts';
export { readSource, rests, skipSourceForNow } from './sources.ts';
export { readWebsite } from './website.ts';
export type { Prospecting, ProspectingKind, ProspectingServices } from './work.ts';
export { type Approach, firstMessageRules, overusedPhrases, productOf, writeMessage } from './writing.ts';
