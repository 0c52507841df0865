// Looks after the agent's posts, regularly and on request: checks them, reports removals, and hands promising
// commenters to the agent that writes messages.

import type { AgentServices, AgentTools, RunAnswer } from '../../engine/engine.ts';
import { createBadHours, type LlmChat } from '../../generation/generation.ts';
import {
  type Agent,
  draftsCap,
  type Handlers,
  HOUR,
  type Ms,
  type RedditDmState,
  type RedditPostConfig,
  type RedditRemoval,
} from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { findAgent, readState } from '../../store/store.ts';
import { siteRestsUntil } from '../common/common.ts';
import type { PostWork } from './settings.ts';
import { changeState, loadState } from './state.ts';
import { type CheckDesk, checkPosts, type Stop, stopIdlePosts } from './watch.ts';
import { isGivenUp, lessonOf, nurtureDecision, resumeNurture, stopNurture } from './watch-state.ts';

const MAX_PEOPLE = 100;
const SOON_MS = 90_000;
const RESTS = 'Not looking at your posts now: Reddit asked this account to rest.';
const HAND_OFF_NOTE =
  'Warm commenter from my own Reddit post. Research fit first and reference only their comment if drafting a DM.';

/**
 * The two jobs and the handler share `waitUntil` and `badHours`, which live in memory and start
 * empty with each call. What must outlast a restart is in the state file instead.
 */
export function maintainPosts(tools: AgentTools, chat: LlmChat): AgentServices {
  const { host, drafts } = tools;
  const { store } = host;
  const fileOf = ({ id, platform }: Agent) => store.getStateFile(id, platform);
  /** Message agents that refused new people, and until when they are not asked again. */
  const waitUntil = new Map<string, Ms>();
  const badHours = createBadHours();
  const postAgents = () => store.loadAgents().filter(({ platform }) => platform === 'reddit-post');

  async function checkAll(): Promise<void> {
    if (tools.isPaused()) return;
    for (const { id, onboardingComplete, schedulerOn } of postAgents()) {
      // The check of an earlier agent may have taken a while, so each agent is read afresh, and
      // skipped if it is gone by now.
      const agent = onboardingComplete && schedulerOn ? findAgent(store, id) : undefined;
      if (!agent) continue;
      // Idle posts are stopped before the state is loaded for `isDue`, so that the decision below
      // already sees them as stopped.
      for (const stop of stopIdlePosts(fileOf(agent))) tellStop(agent, stop);
      // The browser is only asked for when at least one post is due.
      const isDue = loadState(fileOf(agent)).publishedPosts.some((post) => nurtureDecision(post).check);
      if (isDue && mayLook(id)) {
        if (siteRestsUntil(tools.workFor(agent), 'reddit') === 0) await check(agent);
        else host.sendLog({ level: 'info', msg: RESTS, agentId: id });
      }
      // The agent may have been deleted during the check. News is followed up even when no post
      // was due, as some may be left from earlier.
      if (findAgent(store, id)) await followUp(agent);
    }
  }

  /** True while the agent is not paused, and the site has not asked it to rest. */
  function mayLook(id: string): boolean {
    // A deleted agent gives an empty object, so `schedulerOn` falls back to false and the answer
    // is no. A missing `rateLimitedUntil` counts as 0, which is no rest at all.
    const { schedulerOn = false, rateLimitedUntil } = findAgent(store, id) ?? {};
    return schedulerOn && (rateLimitedUntil ?? 0) <= Date.now() && !tools.isPaused();
  }

  /** Never rejects. Posts that could not be checked are tried again next time. */
  async function check(agent: Agent): Promise<void> {
    const { id } = agent;
    // Asked again while the job runs, so that a pause, a stop by the user or a new rest ends a
    // check that has already begun.
    const shouldStop = () => tools.isStopRequested(id) || !mayLook(id);
    const job = () =>
      tools.withPage(
        agent,
        async (work) => {
          // `withPage` cannot know the type of this agent's settings.
          const own = { ...work, chat } as PostWork & { config: RedditPostConfig };
          await checkPosts(own, deskFor(agent));
          return { ok: true };
        },
        { shouldStop },
      );
    const answer = await tools.enqueueBrowserJob(id, job, { keepPage: true });
    // The agent's card shows when it checks again.
    host.broadcastCalendarUpdate({ agentId: id, agentsChanged: true });
    if ('error' in answer) console.warn(`[reddit-post] ${id}: ${answer.error}`);
  }

  function deskFor(agent: Agent): CheckDesk {
    const { id, reviewDraftCap } = agent;
    const cap = draftsCap({ reviewDraftCap });
    // A function and not a list, because `persistDraft` adds drafts during the same check and
    // `isFull` must count them.
    const waiting = () => drafts.draftsOf(id);
    return {
      tellStop: (stop) => tellStop(agent, stop),
      // Full for a post means that the agent has reached its cap, or that this very post already
      // has a draft waiting. One busy post therefore cannot take up the whole cap.
      isFull: (url) => waiting().length >= cap || waiting().some(({ context }) => context?.postUrl === url),
      persistDraft: (draft) => drafts.persistDraft(id, draft, { cap }),
      isHopeless: (commentId) => badHours.isHopeless(`${id} ${commentId}`),
    };
  }

  function tellStop({ id: agentId }: Agent, { post, reason }: Stop): void {
    const { url, subreddit, title = '' } = post;
    const why = reason === 'inactive_72h' ? '72 hours without new comments' : reason;
    const msg = `Stopped nurturing “${title || 'Reddit post'}”: ${why}.`;
    host.sendLog({ level: 'info', msg, agentId });
    host.emit('reddit-post-nurture-updated', { agentId, type: 'stopped', reason, url, subreddit, title });
    host.broadcastCalendarUpdate({ agentId, agentsChanged: true });
  }

  /**
   * Reports removals and hands over people. Both are read from the state file, so that none is lost when the
   * application ends.
   */
  async function followUp(agent: Agent): Promise<void> {
    const { untoldRemovals, handOffs } = loadState(fileOf(agent));
    if (untoldRemovals.length > 0) {
      // Told first and cleared afterwards: if the application ends in between, a removal is told
      // twice instead of never. There is no `await` between reading and clearing, so no removal
      // can slip in and be cleared untold.
      for (const removal of untoldRemovals) tellRemoval(agent.id, removal);
      changeState(fileOf(agent), (state) => {
        state.untoldRemovals = [];
      });
    }
    if (agent.schedulerOn && Object.keys(handOffs).length > 0) await handOver(agent);
  }

  function tellRemoval(agentId: string, removal: RedditRemoval): void {
    const { reason, subreddit, title, body, url } = removal;
    const place = `r/${subreddit || 'unknown'}`;
    // Only `relevant_url_required` counts as an explained removal. Any other reason is marked as
    // unexplained, and the message to the user then names no cause.
    tools.recordFeedback(agentId, {
      platform: 'reddit-post',
      action: 'moderator-removed',
      teach: true,
      original: [title, body].filter(Boolean).join('\n\n'),
      final: '',
      note: lessonOf(removal),
      isUnexplained: reason !== 'relevant_url_required',
      context: place,
      postTitle: title,
      postUrl: url,
    });
    const msg =
      reason === 'relevant_url_required'
        ? `Post removed in ${place} because a relevant URL is required. Nurture stopped, and future drafts will include the configured product URL.`
        : `Post removed in ${place}. Reply and DM nurture stopped. Tarvo recorded the outcome without guessing the moderator's reason.`;
    host.sendLog({ level: 'warn', msg, agentId });
    host.emit('reddit-post-removed', { agentId, ...removal });
    host.broadcastCalendarUpdate({ agentId, agentsChanged: true });
  }

  /**
   * Hands over the people of one post at a time: the other agent finishes with them before it accepts the
   * next ones. They stay in the state file until that agent has stored them, since a run can be skipped for
   * many reasons.
   */
  async function handOver(agent: Agent): Promise<void> {
    const linked = findAgent(store, agent.linkedRedditDmAgentId ?? '');
    const { publishedPosts, handOffs } = loadState(fileOf(agent));
    // People below a post that was given up are passed over, not deleted. Their entry goes when
    // the post itself is too old to be kept in the state.
    const open = publishedPosts.filter((post) => !isGivenUp(post)).map(({ url }) => url);
    const next = Object.entries(handOffs).find(([url]) => open.includes(url));
    if (!next) return;
    const [url, count] = next;
    // Subtracts what was handed over instead of deleting the entry, since more people may have
    // commented during the run. If 3 were handed over and the count has grown to 5, 2 stay for the
    // next time.
    const isDone = () =>
      changeState(fileOf(agent), ({ handOffs }) => {
        handOffs[url] -= count;
        // Written as a negation because the entry may be gone by now: `undefined` minus a number
        // is `NaN`, which is not above 0 either, so the broken entry is deleted.
        if (!(handOffs[url] > 0)) delete handOffs[url];
      });
    // Without a linked message agent nobody can take these people, so they are dropped. Otherwise
    // they would come up again at every run of the job.
    if (linked?.platform !== 'reddit-dm') {
      isDone();
      return;
    }
    const batchOf = () => readState<RedditDmState>(fileOf(linked))?.batch;
    const batch = batchOf();
    const isOff = linked.pausedAt || (linked.rateLimitedUntil ?? 0) > Date.now();
    const isBusy = batch && batch.status !== 'done';
    // Nothing is changed here, so the same people are tried again at the next follow-up.
    if (isOff || isBusy || (waitUntil.get(linked.id) ?? 0) > Date.now()) return;

    // Taken before the run is queued, so that a batch stored by this run cannot seem older than
    // the request.
    const since = Date.now();
    const run = tools.enqueueAgentRun(linked.id, {
      triggerType: 'reddit_post_nurture',
      threadOverride: url,
      threadSourceType: 'owned-post-commenter',
      batchCount: Math.min(count, MAX_PEOPLE),
      batchNote: HAND_OFF_NOTE,
    });
    if (await isRefused(run)) return;
    // Blocks further hand-overs to this agent until the run has ended. The job comes by every five
    // minutes and would otherwise queue the same people again, as they are still in the state
    // file.
    waitUntil.set(linked.id, Number.POSITIVE_INFINITY);
    void run.then((answer) => {
      // What counts is the batch that the other agent has stored, not its answer: it must have
      // started since the request and belong to the same post.
      const taken = batchOf();
      const isTaken = taken && Date.parse(taken.startedAt) >= since && reddit.isSamePost(taken.url, url);
      // No answer means that the user stopped the run before it began.
      if (isTaken || !answer) isDone();
      // After a success the agent may be asked again at once, and `isBusy` then holds back the
      // next post until the batch is done. In other cases it is left alone for an hour.
      waitUntil.set(linked.id, isTaken ? 0 : Date.now() + HOUR);
    });
  }

  const handlers: Handlers = {
    'set-reddit-post-nurture'({ agentId, postUrl, active }) {
      const agent = findAgent(store, agentId);
      if (agent?.platform !== 'reddit-post') return { ok: false, error: 'Reddit Post agent not found.' };
      const find = (posts: ReturnType<typeof loadState>['publishedPosts']) =>
        posts.find(({ url }) => url === postUrl);
      if (!find(loadState(fileOf(agent)).publishedPosts)) {
        return { ok: false, error: 'Published Reddit post not found.' };
      }
      // The post is searched for again inside the change, because the object found above belongs
      // to another load of the state and changing it would store nothing.
      const state = changeState(fileOf(agent), ({ publishedPosts }) => {
        const post = find(publishedPosts);
        if (post && active) resumeNurture(post);
        else if (post) stopNurture(post, 'manual');
      });
      const post = find(state.publishedPosts);
      if (!post) return { ok: false, error: 'Published Reddit post not found.' };
      const reason = active ? 'resumed' : 'manual';
      const update = { agentId, postUrl, active: Boolean(active), reason } as const;
      host.emit('reddit-post-nurture-updated', update);
      host.broadcastCalendarUpdate({ agentId, agentsChanged: true });
      return { ok: true, ...update, post };
    },
  };

  return {
    jobs: [
      { name: 'reddit-post', at: '17 */2 * * *', firstAfter: SOON_MS, run: checkAll },
      {
        name: 'reddit-post-news',
        at: '*/5 * * * *',
        // Looks at no pause and no schedule, so removals are told even for agents that are
        // switched off. Handing over people still needs `schedulerOn`, which `followUp` checks.
        async run() {
          for (const agent of postAgents()) await followUp(agent);
        },
      },
    ],
    handlers,
  };
}

/**
 * Whether the run was refused. A refusal arrives at once, so this does not wait for a run that was accepted.
 */
async function isRefused(run: Promise<RunAnswer>): Promise<boolean> {
  // `setImmediate` fires after the promise callbacks that are already waiting. A refusal that is
  // settled by then wins the race, while an accepted run is still pending and loses to
  // `undefined`, which gives false.
  const nextTurn = new Promise<undefined>((resolve) => setImmediate(resolve, undefined));
  const answer = await Promise.race([run, nextTurn]);
  return answer !== undefined && !answer.ok && answer.deferred === true;
}
