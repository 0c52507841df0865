// Requests that show and change the people whom an agent watches.

import type { RecordFeedback } from '../../generation/generation.ts';
import {
  type Agent,
  DAY,
  type Handlers,
  instagramHandle,
  type ListedProfile,
  readSettings,
  type WatchlistChange,
  type WatchProfile,
} from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { changeState, loadState, type State } from './state.ts';
import { nextUp, upsertWatchProfile, watchlistEntries } from './watchlist.ts';

/**
 * Counted in characters; `remove` cuts a longer note to this length before teaching.
 */
const LONGEST_NOTE = 2000;

/** The answer to a request that was refused, and changed nothing. */
type Refusal = { ok: false; error: string };
const refuse = (error: string): Refusal => ({ ok: false, error });

type SingleChange = Exclude<WatchlistChange, { action: 'remove-many' }>;

export function createWatchlistRequests(
  { store, emit }: Host,
  recordFeedback: RecordFeedback,
): { handlers: Handlers; changed(agentId: string): void } {
  // Also narrows the type: an unknown agent, one of another platform and a draft all fail here.
  const isWatching = (agent: Agent | undefined): agent is Agent =>
    agent?.platform === 'instagram' && !agent.isDraft;
  const fileOf = ({ id, platform }: Agent) => store.getStateFile(id, platform);

  /** Removes people for good: later searches skip them. */
  function remove(agent: Agent, handles: string[], feedback?: { note?: string; teach?: boolean }): void {
    // Seeds may be spelled differently from the list, so each is normalised before it is compared.
    // `handles` must be normalised already, as the request handler sees to.
    const seeds = agent.instagramSeedProfiles;
    const isLeft = (seed: string) => !handles.includes(instagramHandle(seed));
    if (seeds && !seeds.every(isLeft)) {
      store.saveAgents(
        store
          .loadAgents()
          .map((one) =>
            one.id === agent.id ? { ...one, instagramSeedProfiles: seeds.filter(isLeft) } : one,
          ),
      );
    }
    // Collected before the deletion, because `teach` still needs the bios. A handle that was not
    // on the list is entered in `removedHandles` all the same, so `isWanted` turns it down later.
    const removed: WatchProfile[] = [];
    changeState(fileOf(agent), (state) => {
      for (const handle of handles) {
        if (Object.hasOwn(state.profileWatchlist, handle)) removed.push(state.profileWatchlist[handle]);
        delete state.profileWatchlist[handle];
        state.removedHandles[handle] = new Date().toISOString();
      }
    });
    const note = feedback?.note?.trim();
    // A blank note, or a `teach` that is not exactly true, removes the people without teaching
    // anything.
    if (note && feedback?.teach === true) teach(agent, removed, note.slice(0, LONGEST_NOTE));
  }

  function teach(agent: Agent, removed: WatchProfile[], note: string): void {
    const facts = removed.map(({ handle, bio, sourceHashtag, scoreReasoning }) => ({
      handle,
      bio,
      sourceHashtag,
      scoreReasoning,
    }));
    recordFeedback(agent.id, {
      action: 'deleted',
      teach: true,
      note,
      original: removed.map(({ handle, bio }) => `@${handle}: ${bio}`).join('\n'),
      context: `Rejected Instagram profile choices, not comment writing. ${JSON.stringify(facts)}`,
    });
  }

  function add(agent: Agent, handle: string): Refusal | undefined {
    const max = readSettings('instagram', agent).config.instagramWatchlistMax;
    const file = fileOf(agent);
    const state = loadState(file);
    // Only a new handle needs a free place. With a limit of 50 and 50 entries, a newcomer is
    // refused, while a listed person can still be added again, which pins and reactivates them.
    // Without this check, `upsertWatchProfile` would push out an unpinned profile to make room.
    if (!Object.hasOwn(state.profileWatchlist, handle) && watchlistEntries(state).length >= max) {
      return refuse(`This watchlist is limited to ${max} profiles. Remove one first.`);
    }
    changeState(file, (now) => {
      // Both records have to go, or `isWanted` would keep the person out of every check.
      delete now.removedHandles[handle];
      delete now.rejectedHandles[handle];
      const nextCheckAt = new Date().toISOString();
      // Pinned, so that `makeRoom` never drops a person the user chose. The null reaches the
      // stored profile because `upsertWatchProfile` lets `qualifiedAt` be cleared; until it is set
      // again, `dueWatchProfiles` and `nextUp` pass the person over.
      const wanted = { source: 'manual', pinned: true, status: 'active', qualifiedAt: null } as const;
      upsertWatchProfile(now, { handle, ...wanted, nextCheckAt }, max);
    });
  }

  function changeOne(agent: Agent, action: string, handle: string): Refusal | undefined {
    // Looks at own keys only, so an inherited name such as "constructor" is refused too. The cast
    // further down relies on this check.
    if (!Object.hasOwn(CHANGES, action)) return refuse('Unsupported watchlist action.');
    const file = fileOf(agent);
    if (!Object.hasOwn(loadState(file).profileWatchlist, handle)) return refuse('Profile not found.');
    changeState(file, ({ profileWatchlist, rejectedHandles }) => {
      Object.assign(profileWatchlist[handle], CHANGES[action as keyof typeof CHANGES]());
      // The user's decision overrides the model's.
      if (action === 'resume') delete rejectedHandles[handle];
    });
  }

  // Silent for agents that have no watchlist, so callers may pass any agent's id.
  const changed = (agentId: string) => {
    if (isWatching(findAgent(store, agentId))) emit('instagram-watchlist-updated', { agentId });
  };

  return {
    changed,
    handlers: {
      'get-instagram-watchlist': ({ agentId } = {}) =>
        store
          .loadAgents()
          .filter((agent) => isWatching(agent) && (!agentId || agent.id === agentId))
          .flatMap((agent) => list(agent, loadState(fileOf(agent)))),

      'mutate-instagram-watchlist'({ agentId, feedback, ...change }) {
        const agent = findAgent(store, agentId);
        if (!isWatching(agent)) return refuse('Instagram agent not found.');
        if (change.action === 'remove-many') {
          const given: unknown[] = Array.isArray(change.handles) ? change.handles : [];
          // Duplicates are dropped after normalising, so two spellings of one handle count once in
          // `removed`; entries that yield no handle are left out.
          const handles = [...new Set(given.map(instagramHandle))].filter(Boolean);
          if (handles.length === 0) return refuse('Select at least one profile.');
          remove(agent, handles, feedback);
          changed(agentId);
          return { ok: true, removed: handles.length };
        }
        const { action, handle: written } = change as SingleChange;
        const handle = instagramHandle(written);
        if (!handle) return refuse('Enter a valid Instagram handle.');
        // Holds for every single action, not just for adding.
        if (handle === instagramHandle(agent.instagramHandle)) {
          return refuse('You cannot watch your own account.');
        }
        // Removing is never refused at this point, even if the person is not on the list.
        if (action === 'remove') remove(agent, [handle], feedback);
        const refusal =
          action === 'remove'
            ? undefined
            : action === 'add'
              ? add(agent, handle)
              : changeOne(agent, action, handle);
        if (refusal) return refusal;
        changed(agentId);
        return { ok: true };
      },
    },
  };
}

/**
 * Functions rather than plain objects, so that `resume` takes the time of the request and the
 * profile is due at once.
 */
const CHANGES = {
  pin: () => ({ pinned: true }),
  unpin: () => ({ pinned: false }),
  pause: () => ({ status: 'paused' }),
  resume: () => ({ status: 'active', nextCheckAt: new Date().toISOString() }),
} as const;

function list(agent: Agent, state: State): ListedProfile[] {
  const next = nextUp(state, readSettings('instagram', agent).config);
  // A profile that was never checked gives NaN here, and the comparison is then false. One checked
  // 23 hours ago counts as recent, one checked 25 hours ago does not.
  return watchlistEntries(state).map((profile) => ({
    ...profile,
    agentId: agent.id,
    agentName: agent.personaName || 'Instagram Agent',
    isNextUp: next.includes(profile.handle),
    checkedRecently: Date.now() - Date.parse(profile.lastCheckedAt ?? '') <= DAY,
  }));
}
