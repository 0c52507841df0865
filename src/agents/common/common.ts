// Parts that several agents share: their current work and their memory, the wait for a login, writing within
// the style rules, and publishing a text only once.

export { confirmAccount } from '../../engine/engine.ts';
export { hasSecurityThreat, plainText } from '../../generation/generation.ts';
export { recordSiteLimit, restMinutes, siteRestsUntil, whySiteRests } from './account-rest.ts';
export {
  ANSWERED_PERSON_REST_MS,
  type AnsweredTarget,
  aboutReply,
  feedState,
  forgetPerson,
  personRestFor,
  recordTarget,
} from './answered-targets.ts';
export { type Answering, answerTargets } from './answering.ts';
export { type CommentedPost, writeComment } from './comment.ts';
export { writeEnveloped } from './enveloped.ts';
export { failsAgain, isConnectionLost } from './failed-pages.ts';
export { askForReply, type Occasion, replyInstructions, textOf } from './feed-reply.ts';
export { feedSettings } from './feed-settings.ts';
export {
  collectEngagedInstagramUsers,
  collectInstagramWatchlist,
  countInstagramPeerAgents,
} from './instagram-agents.ts';
export {
  type LinkedInAccount,
  linkedInRest,
  onLinkedIn,
  waitForLinkedIn,
  withLinkedInLimits,
} from './linkedin-account.ts';
export { asksForLogin, isRedditWaiting, waitForLogin } from './login.ts';
export { type Meter, type MeteredPage, meteredPage } from './metered-page.ts';
export { recordResearch } from './next-post.ts';
export {
  type AgentFiles,
  agentsOn,
  gatherMemories,
  latestOfEach,
  MAX_PEOPLE,
} from './other-agents.ts';
export {
  blockReason,
  cooldown,
  leftOf,
  minutesToNextPost,
  postingPause,
  quietFromNow,
  quietMinutes,
} from './pacing.ts';
export { pageWith } from './page-with.ts';
export { pickPost, reportNotChosen } from './picking.ts';
export { bansIn } from './place-rules.ts';
export { aboutPost, postInTurn, postMemory } from './posting.ts';
export { ruleAgainstPromotion, sentencesOf } from './promotion.ts';
export { isOfAnother, knownStanding, STANDING_HOLDS_MS } from './reddit-standing.ts';
export { followRun } from './run.ts';
export { readScrollingList, type ScrollingList } from './scrolling-list.ts';
export { searchVariants } from './search-variants.ts';
export { wholeSentences } from './shorten.ts';
export { oldestKept, type StateFile, stateFile, youngerThan } from './state-file.ts';
export {
  brokenRules,
  forbiddenParts,
  introduction,
  saidBefore,
  writeInStyle,
  writeUsable,
} from './styled-text.ts';
export { isLowContent, textSubstance } from './substance.ts';
export { isTaken } from './taken.ts';
export { askForVersions, linkRule, readVersions } from './versions.ts';
export {
  addToMemory,
  askUser,
  type Browsing,
  isDrafted,
  type Resting,
  readIfItLoads,
  reportBlocked,
  reportUnjudged,
  rest,
  say,
  type Writing,
} from './work.ts';
