// The steps shared by all agents that look for people and draft a first message to them: who may be written
// to, how well a person fits, what the message says, and how it is stored for the user. Each agent itself
// knows where people are found on its site, and what their profiles look like. `x-dm` is a good example.

export { approach } from './deciding.ts';
export { draftMessage, unlessModelFails } from './drafting.ts';
export { fileDraft } from './filing.ts';
export { askForFit, type Fit, fitScale } from './fit.ts';
export { heuristicScore, icpText, icpTokens } from './ideal-customer.ts';
export {
  createFilter,
  isOpen,
  isPostponed,
  judge,
  noteUnread,
  type PeopleFilter,
  wasUnread,
} from './known.ts';
export { outreachOf } from './outreach-agent.ts';
export { directMessages, type Judgement, type MessageDetails, type People } from './people.ts';
export { pauseNow, roomForDrafts } from './room.ts';
export { askWhomToKeep } from './shortlist.ts';
export { letRest, readSource, rests } from './sources.ts';
export { NO_PAGES_LEFT, takeOn, type Verdict } from './taking-on.ts';
export { doubt, sayUntilNextRun, spareDoubted, sparedLast, type Trouble } from './trouble.ts';
export { readWebsite } from './website.ts';
export type { Prospecting, ProspectingKind, ProspectingServices } from './work.ts';
export { type Approach, firstMessageRules, productOf, wornParts, writeMessage } from './writing.ts';
