// The user's actions on the people whom an agent watches.

import type { ListedProfile } from '../../../shared/shared.ts';
import { isDone } from '../../kit/kit.ts';
import { followLink } from '../follow-link.ts';
import { people, readPeople } from './known-people.ts';
import { askProfileRemovalReason } from './removing.ts';

/**
 * The agent belongs to the identity, since two agents can watch the same handle.
 */
type Person = Pick<ListedProfile, 'agentId' | 'handle'>;

export async function changePerson(
  { agentId, handle }: Person,
  action: 'pin' | 'unpin' | 'pause' | 'resume' | 'remove',
): Promise<void> {
  // Only a removal asks for a reason. The other actions get an empty object, which passes the
  // check below, while a dialog that gives no answer ends the function before anything is sent.
  const feedback = action === 'remove' ? await askProfileRemovalReason(`@${handle}`) : {};
  if (!feedback) return;
  const changed = tarvo.mutateInstagramWatchlist({ agentId, action, handle, feedback });
  if (await isDone(changed, 'Could not update this profile.')) await readPeople();
}

/** Removes people agent by agent. Stops at the first refusal. */
export async function removeChosen(shown: Person[]): Promise<void> {
  // With nothing selected, no dialog about "0 selected profiles" opens.
  if (shown.length === 0) return;
  const feedback = await askProfileRemovalReason(`${shown.length} selected profiles`);
  if (!feedback) return;
  // A request names one agent, so the people are grouped first: three people of agents A, A and B
  // make two requests, sent one after the other with the same reason.
  for (const [agentId, persons] of Map.groupBy(shown, (person) => person.agentId)) {
    const handles = persons.map(({ handle }) => handle);
    const removed = tarvo.mutateInstagramWatchlist({ agentId, action: 'remove-many', handles, feedback });
    if (!(await isDone(removed, 'Could not delete selected profiles.'))) return;
  }
  // Reached only when every group was accepted, so a refusal keeps the selection.
  people.chosen.clear();
  await readPeople();
}

/**
 * The handle is encoded so that special characters in it stay within this one part of the path.
 */
export const openProfile = ({ handle }: Person): Promise<void> =>
  followLink(`https://www.instagram.com/${encodeURIComponent(handle)}/`, 'Could not open this profile.');
