// Works through the people in one thread that the user has chosen. The thread is read once, and its people
// are written to in several runs, since Reddit limits each run.

import { setTimeout as pause } from 'node:timers/promises';
import {
  messageOf,
  type RedditDmCandidate,
  several,
  type ThreadBatch,
  tryOrLog,
} from '../../shared/shared.ts';
import { reddit } from '../../sites/sites.ts';
import { say } from '../common/common.ts';
import { isPostponed } from '../prospecting/prospecting.ts';
import { beginSearch, fromComments, fromPost, newFilter } from './candidates.ts';
import type { Pages } from './pages.ts';
import type { RedditDmWork } from './settings.ts';
import { shortlist } from './shortlist.ts';
import { changeState, loadState, type State } from './state.ts';
import { contextOf, endsSearch, threadKey } from './threads.ts';

const MAX_ATTEMPTS = 3;
const MAX_PEOPLE = 200;
/** Higher than the number of people, since some write more than one comment. */
const MAX_COMMENTS = 600;

export function activeBatch({ batch }: Pick<State, 'batch'>): ThreadBatch | undefined {
  return batch && batch.status !== 'done' ? batch : undefined;
}

/** Changes the batch, if there is one. */
function changeBatch(stateFile: string, change: (batch: ThreadBatch) => void): void {
  changeState(stateFile, ({ batch }) => {
    if (batch) change(batch);
  });
}

/**
 * Counts the stored messages of a batch, since the application may have ended before their number was stored.
 */
export function countDrafts({ agentId, outreach, stateFile }: RedditDmWork): void {
  changeBatch(stateFile, (batch) => {
    const isDrafted = ({ username }: RedditDmCandidate) =>
      outreach.wasEvaluated(agentId, username, 'reddit-dm') === 'queued';
    batch.researched = Math.max(batch.researched, batch.collected.filter(isDrafted).length);
  });
}

/** Stores the thread that the user asked for, even if the agent has to rest first. */
export function recordWantedThread(work: RedditDmWork): void {
  const { threadOverride, threadSourceType: sourceType, batchCount = 1, batchNote } = work.config;
  if (!threadOverride) return;
  const url = threadKey(threadOverride);
  const note = batchNote?.trim() || null;
  changeState(work.stateFile, (state) => {
    const { batch } = state;
    if (batch?.status === 'researching' && reddit.isSamePost(batch.url, url)) {
      batch.requested = Math.max(batch.requested, batch.researched + batchCount);
      batch.note = note ?? batch.note;
      const { researched, requested } = batch;
      say(work, `Continuing this thread's batch — ${researched} done, aiming for ${requested}.`);
      return;
    }
    state.batch = {
      url,
      requested: batchCount,
      note,
      sourceType,
      collected: [],
      researched: 0,
      startedAt: new Date().toISOString(),
      status: 'collecting',
    };
  });
}

/** The user's note on what to say to the people of this thread. */
export function noteFor(
  batch: ThreadBatch | null,
  { sourceUrl }: Pick<RedditDmCandidate, 'sourceUrl'>,
): string | null {
  return batch && sourceUrl === batch.url ? batch.note : null;
}

/** The people who were not looked at yet, the most promising first. */
export function peopleLeft(
  work: Pick<RedditDmWork, 'people'> & { persona: Partial<RedditDmWork['persona']> },
  { collected }: ThreadBatch,
) {
  const { accept } = newFilter(work, work.persona.redditUsername);
  return {
    people: collected.filter(({ username }) => accept(username)),
    /** How many people wait because their pages did not load today. */
    postponed: collected.filter(({ username }) => isPostponed(work, username)).length,
  };
}

/** Reads the thread, unless that was already done, and returns the people who are left. */
export async function batchPeople(work: RedditDmWork, pages: Pages): Promise<RedditDmCandidate[]> {
  const batch = activeBatch(loadState(work.stateFile));
  if (batch?.status === 'collecting') await collect(work, batch, pages);
  const read = activeBatch(loadState(work.stateFile));
  return read?.status === 'researching' ? peopleLeft(work, read).people : [];
}

async function collect(work: RedditDmWork, batch: ThreadBatch, pages: Pages): Promise<void> {
  const { agentId, page, persona, config, stateFile, outreach } = work;
  const own = persona.redditUsername ?? '';
  const change = (edit: (batch: ThreadBatch) => void) => changeBatch(stateFile, edit);
  const giveUp = (line: string) => {
    say(work, line, 'warn');
    closeBatch(stateFile);
  };
  const attempts = (batch.attempts ?? 0) + 1;
  change((current) => {
    current.attempts = attempts;
  });
  if (attempts > MAX_ATTEMPTS) {
    return giveUp(
      `Could not read that thread after ${MAX_ATTEMPTS} attempts — giving up on it. Try another post URL, or let the agent source from your subreddits.`,
    );
  }

  say(work, 'Reading the thread and collecting everyone in it (this can take a minute)...');
  pages.take();
  try {
    await reddit.navigate(page, batch.url, { timeout: 30_000 });
  } catch (error) {
    if (endsSearch(error)) throw error;
    say(work, `Thread load failed: ${messageOf(error)}`, 'warn');
    return;
  }
  await pause(2000 + Math.random() * 3000);
  if (await reddit.detectBlockPage(page)) throw new reddit.SoftLimitError('collecting a thread batch');
  const url = reddit.canonicalThreadUrl(page.url()) ?? batch.url;
  if (url !== batch.url) {
    tryOrLog('thread source', () => outreach.resolveThreadSource(agentId, batch.url, url));
    change((current) => {
      current.url = url;
    });
  }

  await reddit.waitForPost(page);
  const post = await reddit.inspectPost(page, own);
  if (post.skip === 'no-post') return giveUp('Could not read a post at that URL.');
  if (post.skip === 'own-post') say(work, 'This is your own post — sourcing prospects from its commenters.');
  const title = post.skip ? batch.title : post.title;
  const subreddit = reddit.subredditOf(url);
  tryOrLog('thread source', () => outreach.patchThreadSource(agentId, url, { title, subreddit }));

  const search = beginSearch(work, pages);
  const place = { url, context: contextOf(url, post), sourceType: batch.sourceType || 'thread' };
  const author = config.sourceOriginalPosters && !post.skip ? fromPost(search, post, place) : undefined;
  const comments = await reddit.scrapeAllCommenters(page, own, config.keywords, {
    cap: MAX_COMMENTS,
    dedupeByAuthor: false,
  });
  const pool = [...(author ? [author] : []), ...fromComments(search, comments, place)].slice(0, MAX_PEOPLE);
  say(work, `Found ${pool.length} people in the thread — vetting against your ICP...`);
  // The thread has been read, so the failed attempts before no longer count.
  change((current) => {
    current.attempts = 0;
  });
  const vetted = await shortlist(work, pool);
  const collected = vetted.toSorted((one, other) => other.h - one.h);
  changeState(stateFile, (state) => {
    state.minedThreadUrls[threadKey(url)] = new Date().toISOString();
    // The user may have stopped the batch in the meantime.
    if (state.batch?.status === 'collecting') {
      Object.assign(state.batch, { title, collected, status: 'researching' });
    }
  });
  tryOrLog('thread source', () => outreach.bumpThreadFound(agentId, url, collected.length));
  say(
    work,
    `Vetted ${pool.length} people → ${collected.length} worth researching. Working toward the top ${batch.requested}.`,
  );
}

/**
 * The batch's progress, as a line for the user. Also ends the batch if there are enough messages, or nobody
 * is left.
 */
export function sumUpBatch(work: RedditDmWork): string {
  const { batch } = loadState(work.stateFile);
  if (!batch) return STOPPED;
  const { researched, requested } = batch;
  const done = `${researched}/${requested}`;
  if (batch.status === 'done') return `${STOPPED} — ${done} drafted.`;
  const { people, postponed } = peopleLeft(work, batch);
  const left = people.length + postponed;
  if (researched >= requested || left === 0) {
    closeBatch(work.stateFile);
    return `Thread batch complete — ${done} prospects drafted. Review them in the Outreach queue.`;
  }
  return `Batch progress: ${done} drafted, ${left} candidates left — resting to stay under Reddit's limits, resuming automatically.`;
}

/** The user stopped the batch; the engine has already stored this. */
const STOPPED = 'Thread batch stopped';

/** The batch's progress after a run in which nobody could be written to. */
export function nobodyInBatch(work: RedditDmWork): string {
  const { batch } = loadState(work.stateFile);
  if (batch?.status === 'done' && work.config.shouldStop?.()) return sumUpBatch(work);
  if (batch?.status === 'collecting') return 'The thread is tried again in a few minutes.';
  const postponed = batch?.status === 'researching' ? peopleLeft(work, batch).postponed : 0;
  if (postponed > 0) {
    return `${postponed} profiles of this thread did not load today. They are tried again tomorrow.`;
  }
  closeBatch(work.stateFile);
  const researched = batch?.researched ?? 0;
  return `Thread batch finished — ${several(researched, 'prospect')} drafted (pool exhausted).`;
}

export function closeBatch(stateFile: string): void {
  changeBatch(stateFile, (batch) => {
    batch.status = 'done';
  });
}
