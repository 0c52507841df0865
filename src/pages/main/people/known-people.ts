// The people whom Instagram agents watch, as the page knows them, and which of them the user is looking at.

import { type ListedProfile, type LiveAgent, WEEK } from '../../../shared/shared.ts';
import { drawQueue } from '../queue/queue.ts';
import { agentChanged, isLiveAgent, state } from '../state.ts';

export const people = {
  all: [] as ListedProfile[],
  /** The last reading failed. */
  hasFailed: false,
  /** The people are shown in place of the agent's drafts. */
  isShown: false,
  range: '7d' as '7d' | 'all',
  /** Keys of the chosen people, from `keyOf`. */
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

/** If there is no answer, the page keeps what it knows. */
export async function readPeople(): Promise<void> {
  const found = await tarvo.getInstagramWatchlist({}).catch(() => undefined);
  people.hasFailed = found === undefined;
  people.all = found ?? people.all;
  const known = new Set(people.all.map(keyOf));
  people.chosen = new Set([...people.chosen].filter((key) => known.has(key)));
  for (const { id } of watchingAgents()) agentChanged(id); // the cards say how many people there are
  drawQueue();
}

/** The people of one agent: pinned ones first, paused ones last, each sorted by how well they fit. */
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

/** The people in the chosen range. */
export function shownPeople(agentId: string): ListedProfile[] {
  const all = peopleOf(agentId);
  return people.range === 'all' ? all : all.filter(isNew);
}

/** A change of view clears the choice: it was made among other people. */
export function look(change: Partial<Pick<typeof people, 'isShown' | 'range'>>): void {
  Object.assign(people, change);
  people.chosen.clear();
  drawQueue();
}
