// The toolbar above the week: its dates, buttons to change it, and a new post.

import { html, nothing } from 'lit-html';
import { icon, openModal, region } from '../../kit/kit.ts';
import { openComposeModal } from './details/details.ts';
import { showToday, turnWeek } from './paging.ts';
import { calendarChanged, listedAgents, view } from './view.ts';
import { weekLabel } from './week.ts';
import { isWriter } from './writers.ts';

/**
 * The line break is part of the tip. The text has to be kept in step with the keys and the
 * swiping, which are handled elsewhere.
 */
const KEYS = `Swipe horizontally on a trackpad, or use the ← → arrow keys, to change weeks.
Inside the week, arrow keys lead from hour to hour and from event to event; with Shift they move an event, or choose hours for a block of runs.`;

/**
 * The button for a new post depends on all listed agents, so it stays when the user hides some of
 * them. The menu of an hour, in contrast, looks at the shown agents.
 */
export const toolbar = region(
  () => html`<header class="cal-toolbar">
    <button class="button rail-toggle" aria-expanded=${view.isRailOpen} aria-label="Agents" @click=${toggleRail}>${icon('users')}<span>Agents</span></button>
    <button class="icon-button" aria-label="Previous week" data-tip="Previous week" @click=${() => turnWeek(-1)}>${icon('left')}</button>
    <button class="button" @click=${showToday}>Today</button>
    <button class="icon-button" aria-label="Next week" data-tip="Next week" @click=${() => turnWeek(1)}>${icon('right')}</button>
    <h2 aria-live="polite">${weekLabel()}</h2>
    <span class="hint" data-tip=${KEYS}>swipe or ← →</span>
    <button class="button quiet plan" data-tip="Coming soon" aria-label="AI Schedule" @click=${showComingSoon}>${icon('sparkle')}<span>AI Schedule</span></button>
    ${
      listedAgents().some(isWriter)
        ? html`<button class="button primary" data-tip="Write your own post and schedule it" @click=${() => openComposeModal({})}>${icon('pencil')}Write a post</button>`
        : nothing
    }
  </header>`,
);

function toggleRail(): void {
  view.isRailOpen = !view.isRailOpen;
  // Redraws the whole calendar, since the class that opens the column belongs to an element
  // outside this toolbar.
  calendarChanged();
}

function showComingSoon(): void {
  const modal = openModal({
    id: 'coming-soon-modal',
    title: 'AI Scheduling — Coming Soon',
    size: 'narrow',
    body: () =>
      html`<p>Soon you can ask Tarvo AI in plain words to fill your calendar, and approve the slots that it proposes.</p>`,
    // `modal` is read only on a click, when `openModal` has returned. Reading it while the button
    // is drawn could come before the assignment and throw.
    actions: () =>
      html`<button class="button primary" autofocus @click=${() => modal.close()}>Got it</button>`,
  });
}
