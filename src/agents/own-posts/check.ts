// Checks the posts of one agent's account: finds new ones on the profile, and reads those that are due for
// new replies.

import type { AgentTools, PageWork } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import {
  type Agent,
  accountOn,
  normHandle,
  type OwnedPostRecord,
  runMode,
  siteName,
  stopText,
  watchedSite,
} from '../../shared/shared.ts';
import { ownPosts } from '../../sites/sites.ts';
import { findAgent } from '../../store/store.ts';
import { confirmAccount, meteredPage } from '../common/common.ts';
import { type Answer, createAnswering, type OpenReply, type Watch } from './answering.ts';
import {
  applyCheck,
  dueRecords,
  makeRecord,
  registerPost,
  releaseStalePublishing,
  watchAgain,
} from './records.ts';
import { clearAnsweredNeedsYou, type ExclusionContext, partitionReplies } from './screening.ts';
import { count } from './texts.ts';
import { type WatchedPosts, type WatchingModules, watchedPosts } from './watched-posts.ts';
import { reasonToWait } from './watching.ts';

/**
 * Runs one check for an agent: it scans the profile for new posts, confirms the login, retires
 * expired posts and reads those that are due. Replies on each page are sorted at once, which
 * settles what needs the user; those open for an answer are collected across posts and written
 * last. Only answers that go out without review are returned to the caller. Shared state lives in
 * the stored post records, which are changed through the watched posts so that each step sees what
 * earlier ones recorded.
 */
export interface CheckResult {
  /** Answers to publish without the user's review. */
  answers: Answer[];
}

interface CheckServices {
  modules: WatchingModules;
  chat: LlmChat;
  /** The people on X who want to be left alone. */
  doNotContact(): string[];
}

export function createCheck(
  tools: AgentTools,
  { modules, chat, doNotContact }: CheckServices,
): (agentId: string) => Promise<CheckResult> {
  const { host } = tools;
  const answering = createAnswering(tools, modules, chat);

  return async function check(agentId) {
    const agents = host.store.loadAgents();
    const agent = findAgent(host.store, agentId);
    const site = agent && watchedSite(agent);
    // The agent may have been changed or deleted since the check was asked for.
    if (!agent || !site || reasonToWait(agent)) return { answers: [] };
    const watched = watchedPosts(host.store, modules, agent);
    const account = accountOn(site, agent);
    // Records without an account are spared, since an empty one does not prove that the post
    // belongs to somebody else.
    watched.stop('account_mismatch', (record) => record.account !== '' && record.account !== account);
    watched.change(({ ownedPosts }) => watchAgain(ownedPosts, account));

    // Agents without a handle on this site yield an empty string, which is filtered out so that it
    // cannot match a reply whose author is empty. The list of people to leave alone applies to X
    // only.
    const exclusions: ExclusionContext = {
      automatic: runMode(agent) === 'publish',
      ownAccounts: new Set(agents.map((other) => accountOn(site, other)).filter(Boolean)),
      doNotContact: new Set(site === 'twitter' ? doNotContact().map(normHandle) : []),
    };
    // Includes the agent itself, so its own earlier answers count as well.
    const colleagues = agents.filter(
      (other) => watchedSite(other) === site && accountOn(site, other) === account,
    );
    const watch = {
      agent,
      watched,
      exclusions,
      // Looked up anew on each call, so that answers recorded earlier in this check are seen too.
      answeredBelow: (postId: string) => answeredBelow(postId, colleagues),
    };
    const look = async (counted: PageWork) => {
      const { page, book } = counted;
      const work = site === 'twitter' ? { ...counted, page: meteredPage(page, { book, account }) } : counted;
      const isSiteUp = await scanProfile(work, agent, site, watched);
      // Each post is looked at once more after its time, which must not be now.
      if (!isSiteUp && !(await host.hasNetwork())) throw new Error('There is no internet connection.');
      // Checked before anything is written: with another account logged in, every answer would be refused.
      await confirmAccount(work, site, account);
      // Comes after the scan, so that posts it has just registered are considered as well.
      const { due, expired } = dueRecords(watched.posts());
      const ids = new Set(expired.map(({ postId }) => postId));
      const old = expired.length > 0 ? watched.stop('age_72h', ({ postId }) => ids.has(postId)) : 0;
      if (old > 0) track('monitor_stopped', { platform: site, reason: 'age_72h', count: old });
      return readPosts(work, watch, { due, isSiteUp });
    };
    // Loads the agent again each time, because the user can change or delete it while pages are
    // loading. It is asked before each post and before each answer.
    const shouldStop = () => {
      const now = findAgent(host.store, agentId);
      return !now || reasonToWait(now) !== null || tools.isPaused() || tools.isStopRequested(agentId);
    };
    const found = await tools.withPage(agent, look, { shouldStop });
    // The agent's card shows the posts, and the replies that wait for the user.
    host.broadcastCalendarUpdate({ agentId, agentsChanged: true });
    // With no post due there is nothing to report, so the log line and the event are left out.
    if (found.posts === 0) return found;
    if (found.replies > 0) {
      say(
        agent,
        `Checked ${count(found.posts, 'recent post')}, found ${found.replies} new ${found.replies === 1 ? 'reply' : 'replies'}.`,
      );
      track('reply_found', { count: found.replies });
    }
    host.emit('owned-post-nurture-updated', { agentId });
    return found;
  };

  async function readPosts(
    work: PageWork,
    watch: Watch,
    { due, isSiteUp }: { due: OwnedPostRecord[]; isSiteUp: boolean },
  ) {
    const { agent, watched } = watch;
    const open: OpenReply[] = [];
    let replies = 0;
    for (const post of due) {
      if (work.config.shouldStop?.()) break;
      const seen = unlessLocked(await ownPosts.inspectOwnedPost(work.page, post), post);
      // A blank page says little about the post when the profile could not be read either, as the
      // whole site may be failing. It then counts as a failed check. Had the profile been
      // readable, the same blank page would be passed on as unavailable.
      const isUnclear = seen.kind === 'unavailable' && seen.isBlank && !isSiteUp;
      const outcome = isUnclear ? { kind: 'failed' as const } : seen;
      track('monitor_checked', { platform: post.platform, outcome: outcome.kind });
      if (outcome.kind !== 'ok') {
        watched.update(post, (record) => {
          // The page took time to load, and the post may have been stopped meanwhile; its record
          // is then left alone.
          if (record.status !== 'active') return;
          applyCheck(record, outcome);
          if (record.stopReason) say(agent, `Stopped monitoring a post: ${stopText(record.stopReason)}.`);
        });
        continue;
      }
      tellUnknown(agent, post, outcome.unknownParent);
      // A profile shows only the beginning of a long post.
      const text = outcome.thread.at(-1)?.text ?? '';
      // The longer text wins: with 200 characters stored and 900 on the page, the 900 are used. An
      // empty thread gives an empty string, which keeps the stored text.
      const postText = text.length > post.postText.length ? text : post.postText;
      // Only a starting value: the update below replaces it with one based on the stored record.
      let partition = partitionReplies(outcome.replies, post);
      watched.update(post, (record) => {
        record.postText = postText;
        clearAnsweredNeedsYou(record, outcome.replies);
        const released = releaseStalePublishing(record);
        // Must follow the release: replies whose publishing has gone stale are to be judged by the
        // record as it is after that, not as taken.
        partition = partitionReplies(outcome.replies, record);
        for (const { id, author } of partition.fresh) {
          // The answer to this person was never sent, so they may get one now.
          if (released.includes(id)) delete record.answeredAuthors[normHandle(author)];
        }
      });
      replies += partition.fresh.length;
      // Gets a copy with the fuller text, because the listed post still holds the old one and the
      // model sorts replies by what the post says.
      const unanswered = await answering.sortAll(work, watch, {
        post: { ...post, postText },
        partition,
        thread: outcome.thread,
      });
      open.push(...unanswered);
      // Recorded after sorting, so a check that throws before this point is not noted as done.
      // Sorting waits for the model, hence another look at the status.
      watched.update(post, (record) => {
        if (record.status === 'active')
          applyCheck(record, { kind: 'ok', newReplyIds: partition.newReplyIds });
      });
    }
    // Only now, so that nothing that needs the user waits for answers to others.
    return { answers: await answering.answerAll(work, watch, open), replies, posts: due.length };
  }

  // Joins the answered people of all records that these agents hold for the same post, so that two
  // agents of one account do not both answer somebody. The keys are normalized handles.
  function answeredBelow(postId: string, agents: Agent[]): Set<string> {
    const posts = agents.flatMap((agent) => watchedPosts(host.store, modules, agent).posts());
    return new Set(
      posts.flatMap((post) => (post.postId === postId ? Object.keys(post.answeredAuthors) : [])),
    );
  }

  /** Adds new posts. False if the profile does not show any. */
  async function scanProfile(
    { page }: PageWork,
    agent: Agent,
    platform: ownPosts.OwnPostSite,
    watched: WatchedPosts,
  ): Promise<boolean> {
    const account = accountOn(platform, agent);
    const profile = await ownPosts.readProfilePosts(page, { platform, handle: account });
    if (profile.kind === 'failed') {
      const site = siteName(platform);
      const { reason } = profile;
      say(agent, `Could not read your ${site} profile to find your recent posts (${reason}).`, 'warn');
      track('profile_read_failed', { platform, reason: reason.slice(0, 80) });
      return false;
    }
    const posts = ownPosts.pickProfilePosts(profile.rows, { platform, handle: account });
    let added = 0;
    watched.change((state) => {
      const records = posts.map((post) => makeRecord({ ...post, platform, account, replyAgentId: agent.id }));
      // The filter is there for its effect too: it offers each record to the state and counts
      // those accepted. If 1 of 4 recent posts is accepted, added is 1.
      added = records.filter((record) => registerPost(state, record)).length;
      return added > 0;
    });
    const figures = ownPosts.profileScanDiagnostics(profile.rows, { platform, handle: account });
    track('profile_scanned', { platform, recent: posts.length, added, ...figures });
    console.log(`[owned-post] ${agent.id} profile scan: ${JSON.stringify(figures)}`);
    // True although nothing was added: the result tells whether the profile could be read, which
    // the caller takes as a sign that the site is up.
    if (added === 0) return true;
    say(agent, `Watching ${count(added, 'new post')} of yours for replies (until each is 72 hours old).`);
    track('monitor_registered', { platform, agentId: agent.id, count: added });
    return true;
  }

  function tellUnknown(agent: Agent, { platform }: OwnedPostRecord, unknown: number): void {
    if (unknown === 0) return;
    const [what, whose] = unknown === 1 ? ['reply', 'it answers'] : ['replies', 'they answer'];
    say(agent, `Left ${unknown} ${what} unanswered: could not confirm ${whose} your post directly.`);
    track('reply_skipped_unknown_parent', { platform, count: unknown });
  }

  function say(agent: Agent, msg: string, level: 'info' | 'warn' = 'info'): void {
    host.sendLog({ level, msg, agentId: agent.id });
  }

  function track(what: string, properties: Record<string, unknown>): void {
    host.trackEvent(`owned_post_${what}`, properties);
  }
}

/**
 * If new replies arrive, a page that seems to be closed for replies still counts as open: the words that look
 * like a notice may be part of a post.
 */
function unlessLocked(
  outcome: ownPosts.ConversationOutcome,
  { lastCheckedAt }: OwnedPostRecord,
): ownPosts.ConversationOutcome | { kind: 'locked' } {
  // With a last check at 1000, a notice counts if the latest reply is from 900, but not if it is
  // from 1200. A post never checked compares with 0, so any dated reply keeps it open.
  const isLocked = outcome.kind === 'ok' && outcome.isLocked && outcome.latestAt <= (lastCheckedAt ?? 0);
  return isLocked ? { kind: 'locked' } : outcome;
}
