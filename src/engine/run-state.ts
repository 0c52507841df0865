// The progress of a requested run, for programs that cannot see the agent's card.

import { type Agent, type Ms, several } from '../shared/shared.ts';
import type { AtWork, RunSummary } from './at-work.ts';
import type { BusyReason } from './queue.ts';
import { NOTHING_NEW, TOOK_TOO_LONG } from './run-report.ts';

export interface RunState {
  state: 'waiting' | 'running' | 'stopping' | 'ended' | 'none';
  /** What the run is waiting for, or its result, as a sentence. */
  note: string;
  /**
   * Set only when the state is ended, like the three fields below.
   */
  endedAt?: Ms;
  posts?: number;
  replies?: number;
  hasFailed?: boolean;
}

export interface RunStateServices {
  atWork: Pick<AtWork, 'running' | 'isStopRequested' | 'lastRun'>;
  busyReason(agentId: string): BusyReason | undefined;
  isHeldByUser(): boolean;
}

/**
 * Asks the queue first, then the runs at work, and only then the record of the last run, so that
 * an old result is not told while a new run waits or works.
 */
export function runStateOf(
  { atWork, busyReason, isHeldByUser }: RunStateServices,
  { id, idleReason, breakReason }: Pick<Agent, 'id' | 'idleReason' | 'breakReason'>,
): RunState {
  // A stopped run may still be ending while the next one is already waiting.
  if (busyReason(id) === 'queued') {
    const others = isHeldByUser() ? 'the user, who is using the browser of the agents' : 'other agents';
    return { state: 'waiting', note: `The run waits for ${others}, and begins by itself after that.` };
  }
  if (atWork.running().includes(id)) {
    return atWork.isStopRequested(id)
      ? { state: 'stopping', note: 'The run was stopped, and ends in a moment.' }
      : { state: 'running', note: 'The run is under way. It takes 15 minutes at most.' };
  }
  const last = atWork.lastRun(id);
  // Without a record, the reason kept on the agent answers instead, idleReason before breakReason.
  if (!last)
    return {
      state: 'none',
      note: idleReason ?? breakReason ?? 'No run has ended since Tarvo AI was started.',
    };
  // The watchdog's record sets killed but leaves out hasFailed, so the default counts that run as
  // failed. A recorded hasFailed, even false, wins over killed.
  const { at: endedAt, posts, replies, killed, hasFailed = killed ?? false } = last;
  return { state: 'ended', note: resultOf(last), endedAt, posts, replies, hasFailed };
}

function resultOf({ posts, replies, killed, words }: RunSummary): string {
  // An empty array marks a part to omit, since flat drops it: 0 posts and 1 reply give "The agent
  // published 1 reply."
  const published = [
    posts > 0 ? several(posts, 'post') : [],
    replies > 0 ? `${replies} ${replies === 1 ? 'reply' : 'replies'}` : [],
  ].flat();
  const sentences = [
    published.length > 0 ? `The agent published ${published.join(' and ')}.` : [],
    words?.note ?? (killed ? TOOK_TOO_LONG : []),
  ].flat();
  // Nothing is left to join if nothing was published and wordsFor gave no words, as when the model
  // found nothing that fits.
  return sentences.join(' ') || NOTHING_NEW;
}
