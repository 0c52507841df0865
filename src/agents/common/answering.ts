// Answers the posts that a run has found, one after the other and at a human pace: writes each answer,
// publishes it, and tells the user.

import { RateLimitError } from '../../browser/browser.ts';
import {
  ACCOUNT_RESTS,
  type AgentModule,
  LEFT_TO_USER,
  NO_ROOM,
  type PageWork,
  type PublishResult,
  publishText,
  type Target,
  type Written,
} from '../../engine/engine.ts';
import { isDailyLimit, UNUSABLE_TEXT, USELESS_MODEL } from '../../generation/generation.ts';
import {
  type AgentState,
  answerType,
  type LogLevel,
  messageOf,
  normalizePlatform,
} from '../../shared/shared.ts';
import { isAboutPost, platformLogins } from '../../sites/sites.ts';
import { failsAgain } from './failed-pages.ts';
import { addToMemory, askUser, reportBlocked, rest } from './work.ts';

const BETWEEN_MS = 30_000;
/** After two failures in a row, the cause is probably not the single post. */
const MAX_TROUBLES = 2;

export interface Answering {
  /** How many answers are wanted. If a target cannot be answered, another one takes its place. */
  max: number;
  say(msg: string, level?: LogLevel): void;
  /** The post's author, and how the post was found if that helps. */
  nameOf(target: Target): string;
  /** Asked after the text was written: the user may have rejected the post in the meantime. */
  isTurnedDown(target: Target): boolean;
  /**
   * Called when the post cannot be answered today: nothing can be written there, or its page does not load.
   */
  setAside(target: Target): void;
  /** How long to wait between two answers. Default: half a minute. */
  betweenMs?(): number;
}

type Answerer<Config, State extends AgentState> = Pick<
  AgentModule<Config, State>,
  'answers' | 'publishers' | 'loadState' | 'saveState'
>;

/**
 * `left`: the answer waits for the user's review. `unseen`: it was sent, but not seen on the site. `unusable`: the
 * model wrote nothing that may be sent.
 */
type Outcome = 'written' | 'left' | 'unseen' | 'passed' | 'unusable' | 'trouble' | 'over';

/**
 * Takes further targets only while answers are wanted. Returns how many answers were sent, including `unseen`
 * ones.
 */
export async function answerTargets<Config, State extends AgentState>(
  work: PageWork<Config>,
  module: Answerer<Config, State>,
  targets: Target[] | AsyncIterable<Target>,
  options: Answering,
): Promise<number> {
  const { max, say, betweenMs = () => BETWEEN_MS } = options;
  let stalls = 0;
  const own = {
    ...work,
    config: {
      ...work.config,
      onStall(label: string) {
        stalls++;
        work.config.onStall?.(label);
      },
    },
  };
  let written = 0;
  let left = 0;
  let troubles = 0;
  let unusable = 0;
  let isPaced = true;
  for await (const target of targets) {
    if (!isPaced) {
      const ms = betweenMs();
      say(`Waiting ${Math.round(ms / 1000)}s before the next one...`);
      await rest(work, ms);
    }
    if (work.config.shouldStop?.()) break;
    // A page that does not answer would cost minutes for each post.
    if (stalls >= MAX_TROUBLES) {
      say('Browser is unresponsive — ending this run early.', 'warn');
      break;
    }
    const outcome = await answer(own, module, target, options);
    isPaced = outcome === 'passed' || outcome === 'unusable';
    if (outcome === 'written' || outcome === 'unseen') written++;
    if (outcome === 'left') left++;
    if (outcome === 'over' || written + left >= max) break;
    unusable = outcome === 'unusable' ? unusable + 1 : 0;
    if (unusable >= MAX_TROUBLES) break;
    troubles = outcome === 'trouble' || outcome === 'unseen' ? troubles + 1 : 0;
    if (troubles >= MAX_TROUBLES) {
      say('The same happened twice in a row, so this run ends here.', 'warn');
      break;
    }
  }
  if (unusable > 0 && written === 0) {
    const tell = (_: unknown, msg: string, level?: LogLevel) => say(msg, level);
    if (unusable >= MAX_TROUBLES) askUser(work, `${USELESS_MODEL}.`, 'model', tell);
    else reportBlocked(work, UNUSABLE_TEXT, 'warn', tell);
  }
  return written;
}

async function answer<Config, State extends AgentState>(
  work: PageWork<Config>,
  module: Answerer<Config, State>,
  found: Target,
  { say, nameOf, isTurnedDown, setAside }: Answering,
): Promise<Outcome> {
  const type = answerType(work.platform);
  const who = nameOf(found);
  say(`Writing a ${type} for ${who}...`);
  const written = await write(work, module, found, { say, who, type, setAside });
  if (!written) return 'trouble';
  const { text, isUnusable } = written;
  if (!text) {
    setAside(found);
    return isUnusable ? 'unusable' : 'passed';
  }
  if (isTurnedDown(found)) return 'passed';

  const item = {
    id: `${work.agentId}-run-${Date.now()}`,
    type,
    content: text,
    context: found.context,
  } as const;
  let result: PublishResult;
  try {
    result = await publishText(work, module, item);
  } catch (error) {
    if (!(error instanceof RateLimitError) && failsAgain(work, found.id, error)) setAside(found);
    // Other posts may still load.
    if ((error as Error | undefined)?.name !== 'TimeoutError') throw error;
    say(`No ${type} for ${who}: the page did not load in time.`, 'warn');
    return 'trouble';
  }
  if (result.ok) {
    say(`✓ Answered ${who}: "${text.slice(0, 60)}${text.length > 60 ? '...' : ''}"`);
    const { source, hashtag, subreddit, postText = '', tweetText = postText } = found.context;
    const place = source || hashtag || (subreddit && `r/${subreddit.toLowerCase()}`);
    const platform = normalizePlatform(work.platform);
    addToMemory(work, { platform, type, content: text, context: place || tweetText.slice(0, 80) });
    return 'written';
  }
  const { reason = '', error = reason, mayBeOut } = result;
  if (reason === 'login_required') {
    say('You are not logged in there. Log in first.', 'warn');
    return 'over';
  }
  if (reason === LEFT_TO_USER) return 'left';
  if (reason === 'rate-limited') {
    const site = module.publishers?.reply?.site;
    throw new RateLimitError(site ?? work.platform, site && `${platformLogins[site].name} rate-limited`);
  }
  say(`No ${type} for ${who}: ${error}`, 'warn');
  if (ENDS_RUN.has(reason)) return 'over';
  if (mayBeOut) return 'unseen';
  setAside(found);
  return 'passed';
}

const ENDS_RUN = new Set(['withheld', 'daily_limit', 'other-account', ACCOUNT_RESTS, NO_ROOM]);

/**
 * The text is empty if the model has nothing to say to the post, and undefined if the model cannot be asked
 * now.
 */
async function write<Config, State extends AgentState>(
  work: PageWork<Config>,
  { answers }: Answerer<Config, State>,
  found: Target,
  { say, who, type, setAside }: Pick<Answering, 'say' | 'setAside'> & { who: string; type: string },
): Promise<Written | undefined> {
  if (!answers) return { text: '' };
  let isLoaded = false;
  try {
    const target = (await answers.look?.(work, found)) ?? found;
    isLoaded = true;
    if (target.image) say('Captured post image for vision');
    const written = await answers.write(work, target);
    if (!written.text) say(`Skipped ${who}: ${written.reason || `no ${type} produced`}`);
    return written;
  } catch (error) {
    if (isDailyLimit(error) || error instanceof RateLimitError) throw error;
    if (isAboutPost(error)) {
      say(`Skipped ${who}: ${error.message}`);
      return { text: '' };
    }
    const reason = `The ${type} could not be written: ${messageOf(error)}`;
    reportBlocked(work, reason, 'warn', (_, msg, level) => say(msg, level));
    if (!isLoaded && failsAgain(work, found.id, error)) setAside(found);
    return undefined;
  }
}
