// What messages add to the agents' cards.

import { html } from 'lit-html';
import { dailyLimit, type LiveAgent, PLATFORMS, platformFacts, several } from '../../../shared/shared.ts';
import { icon, workButton } from '../../kit/kit.ts';
import { showActionsPane } from '../actions/actions.ts';
import type { DayCount } from '../agents/agents.ts';
import { openFindProspectsModal } from '../prospects/prospects.ts';
import { runningIds } from '../state.ts';
import { resumeLinkedIn } from './linkedin-rest.ts';
import { isWriter } from './people.ts';
import { leftToday, standingOf } from './standing.ts';
import { linkedinNote } from './warm-up.ts';

/**
 * Builds what messages contribute to an agent's card: a button with the number of open drafts, a
 * button to find prospects, and the count for today with a note about the limit. Each part is
 * undefined for agents that are not writers, and the numbers also need a standing that has been
 * read. The count passes its cap on to the note, which explains where that cap comes from or shows
 * the LinkedIn state instead.
 */
export function reviewButton(agent: LiveAgent) {
  const { id } = agent;
  // An agent that doesn't write, or has no standing yet, ends up with the empty object and two
  // zeros, so it gets no button.
  const { pending = 0, approved = 0 } = (isWriter(agent) && standingOf(id)) || {};
  if (pending + approved === 0) return undefined;
  return html`<button
    id="review-drafts-${id}"
    class="icon-button"
    aria-label="Review drafts"
    data-tip="Review drafts"
    @click=${() => showActionsPane(id)}
  >${icon('inbox')}<span id="outreach-badge-${id}" class="badge number">${pending + approved}</span></button>`;
}

/** While the agent is running, its Stop button is shown instead. */
export function findButton(agent: LiveAgent) {
  if (!isWriter(agent) || runningIds().has(agent.id)) return undefined;
  return html`<button class="button" @click=${() => openFindProspectsModal(agent.id)}>Find prospects</button>`;
}

/** The numbers come from the database of messages, not from the agent's own state. */
export function messageCount(agent: LiveAgent): DayCount | undefined {
  const standing = isWriter(agent) ? standingOf(agent.id) : undefined;
  if (!standing) return undefined;
  // A platform without facts of its own borrows those for X messages. Only the first of the daily
  // counts is used.
  const [today] = (platformFacts(agent.platform) ?? PLATFORMS['twitter-dm']).today;
  // A cap of 0 counts like a missing one: the limit then comes from dailyLimit, and there is no
  // note.
  const { sentToday = 0, sendCap } = standing;
  return {
    count: sentToday,
    limit: sendCap || dailyLimit(agent, today),
    label: today.label,
    lastAt: standing.lastSentAt,
    note: sendCap ? noteOf(agent, sendCap) : undefined,
  };
}

/** No account may send more than this in a day, whatever the user has set. */
const CEILING = PLATFORMS['twitter-dm'].today[0].ceiling ?? 25;

function noteOf(agent: LiveAgent, sendCap: number) {
  const standing = standingOf(agent.id);
  if (standing?.linkedinSafety) {
    const resume = workButton({ label: 'Resume now', look: 'small', run: () => resumeLinkedIn(agent.id) });
    return linkedinNote(standing, resume);
  }
  // With a ceiling of 25, a cap of 25 is explained by the ceiling, and a cap of 10 by "your
  // setting (max 25)".
  const why = sendCap >= CEILING ? 'the ceiling we hold every account to' : `your setting (max ${CEILING})`;
  const left = leftToday(agent);
  // Compared with undefined because 0 is a real answer: nothing is left today.
  return left === undefined
    ? `Up to ${sendCap} DMs/day · ${why}`
    : `${several(left, 'DM')} left today · ${why}`;
}
