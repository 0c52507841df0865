// While LinkedIn restricts the account, none of its agents does anything there. Agents that write messages
// show this among their numbers, the others in a banner below their cards.

import { html } from 'lit-html';
import { answerTo, type LinkedInSafetyStatus, type LiveAgent } from '../../../shared/shared.ts';
import { isDone, showSimpleToast, workButton } from '../../kit/kit.ts';
import { agentChanged, onAgentsChange, state } from '../state.ts';
import { writers } from './people.ts';
import { readStanding } from './standing.ts';
import { untilTime } from './warm-up.ts';

type Rest = Pick<LinkedInSafetyStatus, 'pausedReason' | 'pausedUntil'>;

/** Undefined when there is no restriction, or when it only affects invitations. */
let rest: Rest | undefined;

const isConcerned = ({ platform }: Pick<LiveAgent, 'platform'>) =>
  platform === 'linkedin-comment' || platform === 'linkedin-post';

export function linkedinRestBanner(agent: LiveAgent) {
  if (!rest || !isConcerned(agent)) return undefined;
  const until = rest.pausedUntil && untilTime(rest.pausedUntil);
  return html`<div class="banner waiting">
    <p><b>All LinkedIn automation rests.</b> ${rest.pausedReason}${until ? ` · resumes on its own ${until}` : ''}</p>
    ${workButton({ label: 'Resume now', look: 'small', run: () => resumeLinkedIn(agent.id) })}
  </div>`;
}

export async function resumeLinkedIn(agentId: string): Promise<void> {
  if (!(await isDone(tarvo.resumeLinkedInSafety({ agentId }), 'Could not resume LinkedIn.'))) return;
  showSimpleToast('LinkedIn resumed. The next run will try again.');
  const others = writers().filter(({ platform }) => platform === 'linkedin-outreach');
  await Promise.all([readRest(), ...others.map(({ id }) => readStanding(id))]);
}

async function readRest(): Promise<void> {
  const concerned = [...state.agentsMap.values()].filter(isConcerned);
  const [first] = concerned;
  if (!first) return;
  const answer = await answerTo(tarvo.getLinkedInSafety({ agentId: first.id }));
  if (!answer.ok) return;
  const { pausedReason, pausedUntil, pausedClass } = answer;
  const now = pausedReason && pausedClass !== 'volume' ? { pausedReason, pausedUntil } : undefined;
  if (JSON.stringify(now) === JSON.stringify(rest)) return;
  rest = now;
  for (const { id } of concerned) agentChanged(id);
}

/**
 * LinkedIn can restrict the account during a run or while a text is published. The agent's data is updated
 * after both, so this is the time to check.
 */
export function startLinkedInRest(): void {
  const known = new Map<string, LiveAgent>();
  onAgentsChange((agentId) => {
    const changed = [...state.agentsMap.values()].filter(
      (agent) => (!agentId || agent.id === agentId) && isConcerned(agent) && known.get(agent.id) !== agent,
    );
    for (const agent of changed) known.set(agent.id, agent);
    if (changed.length > 0) readRest();
  });
}
