// The people whom Instagram agents watch, and which of them are shown.

import { type ListedProfile, type LiveAgent, WEEK } from '../../../shared/shared.ts';
import { drawQueue } from '../queue/queue.ts';
import { agentChanged, isLiveAgent, state } from '../state.ts';

export const people = {
  all: [] as ListedProfile[],
  /** The people could not be loaded the last time. */
  hasFailed: false,
  /** The people are shown instead of the agent's drafts. */
  isShown: false,
  range: '7d' as '7d' | 'all',
  /** The keys of the selected people, from `keyOf`. */
  chosen: new Set<string>(),
};

export const keyOf = ({ agentId, handle }: Pick<ListedProfile, 'agentId' | 'handle'>) =>
  `${agentId}:${handle}`;

export function isWatching(agent: LiveAgent | undefined): agent is LiveAgent {
  return agent?.platform === 'instagram' && isLiveAgent(agent);
}

export function watchingAgents(): LiveAgent[] {
  return [...state.agentsMap.values()].filter(isWatching);
}

/** Without an answer, the known people stay. */
export async function readPeople(): Promise<void> {
  const found = await tarvo.getInstagramWatchlist({}).catch(() => undefined);
  people.hasFailed = found === undefined;
  people.all = found ?? people.all;
  const known = new Set(people.all.map(keyOf));
  people.chosen = new Set([...people.chosen].filter((key) => known.has(key)));
  for (const { id } of watchingAgents()) agentChanged(id); // the cards show the number of people
  drawQueue();
}

/** The people of an agent: pinned ones first, paused ones last, each group sorted by score. */
export function peopleOf(agentId: string): ListedProfile[] {
  const isPaused = ({ status }: ListedProfile) => status === 'paused';
  return people.all
    .filter((person) => person.agentId === agentId)
    .sort(
      (one, other) =>
        Number(other.pinned) - Number(one.pinned) ||
        Number(isPaused(one)) - Number(isPaused(other)) ||
        (other.score ?? 0) - (one.score ?? 0),
    );
}

export const isNew = ({ addedAt }: ListedProfile) => Date.parse(addedAt) >= Date.now() - WEEK;

/** The people in the selected range. */
export function shownPeople(agentId: string): ListedProfile[] {
  const all = peopleOf(agentId);
  return people.range === 'all' ? all : all.filter(isNew);
}

/** Changes the view and clears the selection, which was made in another list. */
export function look(change: Partial<Pick<typeof people, 'isShown' | 'range'>>): void {
  Object.assign(people, change);
  people.chosen.clear();
  drawQueue();
}
