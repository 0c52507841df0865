// The Schedule tab: a week with everything that agents did, will do or are waiting for. The user can move
// planned items, and plan runs and posts in empty hours.

import { html, nothing } from 'lit-html';
import { ref } from 'lit-html/directives/ref.js';
import { type LiveAgent, MINUTE } from '../../../shared/shared.ts';
import { emptyState, type MenuItem, region } from '../../kit/kit.ts';
import { onAgentsChange, readAgents, state } from '../state.ts';
import { activateTab, type MainTab, tabHeader } from '../tabs.ts';
import { blockMark, carriedTo } from './block-mark.ts';
import { dayOf, minuteOf, nextHour } from './days.ts';
import { openEvent } from './details/details.ts';
import { startDrag } from './dragging.ts';
import { topOf } from './event-mark.ts';
import { refreshCalendar } from './feed.ts';
import { startKeys } from './keys.ts';
import { onWheel } from './paging.ts';
import { hasTurned } from './present.ts';
import { rail } from './rail.ts';
import { slotId } from './slot-menu.ts';
import { toolbar } from './toolbar.ts';
import { filtered, findEvent, onCalendarChange, view } from './view.ts';
import { marks, nowLine, weekGrid } from './week.ts';
import './schedule.css';

export { failedPlansBanner, startFailedPlans } from './failed-plans.ts';

const MORNING = 8 * 60;
const LABEL_HEIGHT = 18;
const LOOK_MS = 500;

export const scheduleTab: MainTab = {
  key: 'calendar',
  label: 'Schedule',
  icon: 'cal',
  // `calendar` is a constant further down, so it can only be read when the tab is drawn, not while
  // this object is created.
  content: () => calendar(),
  shown() {
    // Called for its effect: it can move `view.day` to the new day and forget the loaded events,
    // which has to happen before the week is loaded.
    hasTurned();
    refreshCalendar();
  },
};

const calendar = region(
  () => html`
    ${tabHeader('Schedule', 'See what your agents posted, and plan when they post next.')}
    ${
      state.ready && filtered().length === 0
        ? nobody()
        : html`<div class="cal">
            <aside class="cal-rail ${view.isRailOpen ? 'open' : ''}" aria-label="Agents">${rail()}</aside>
            <div id="cal-mount">
              ${toolbar()} ${view.hasFailed ? failure() : nothing}
              <div class="cal-grid" ${ref(settle)} @pointerdown=${startDrag} @click=${open} @wheel=${onWheel}>
                ${weekGrid()}
              </div>
              <p class="unseen" role="status">${carriedTo()}</p>
            </div>
          </div>`
    }`,
);

const nobody = () =>
  emptyState({
    icon: 'cal',
    title: 'Nothing to plan yet',
    text: 'What your agents post, and when they run next, appears here with your first agent.',
    action: html`<button class="button primary" @click=${() => tarvo.addAgent()}>Add agent</button>`,
  });

const failure = () => html`<p class="banner bad" role="alert">
  <span>What your agents did and will do could not be read.</span>
  <button class="button small" @click=${refreshCalendar}>Try again</button>
</p>`;

/** Scrolls to eight in the morning at first, with some room above for the label of a band. */
function settle(grid?: Element): void {
  // The content of the grid is drawn after this callback, so scrolling waits for a microtask;
  // before that there would be nothing to scroll. `grid` is undefined when lit removes the
  // element. As `settle` is the same function in each draw, a redraw of the same grid does not
  // scroll it again.
  queueMicrotask(() => grid?.scrollTo(0, topOf(MORNING) - LABEL_HEIGHT));
}

function open({ target }: Event): void {
  // `closest` also finds the mark when something inside it was clicked. Elsewhere it gives null,
  // and nothing opens.
  const mark = (target as Element).closest<HTMLElement>('.cal-event');
  const event = mark && findEvent(mark.dataset.event ?? '');
  if (event) openEvent(event);
}

/**
 * Has to run only once, since each call would start another timer and subscribe again.
 */
export function startSchedule(): void {
  onCalendarChange((days) => {
    if (!days) return calendar.draw();
    for (const day of days) {
      marks.draw(day);
      blockMark.draw(day);
    }
  });
  onAgentsChange((agentId) => {
    if (state.tab !== 'calendar') return;
    if (agentId === null) calendar.draw();
    else rail.draw();
  });
  tarvo.onCalendarUpdate(({ agentsChanged }) => {
    if (agentsChanged) readAgents();
    refreshUnpointed();
  });
  tarvo.onAction(refreshUnpointed);
  tarvo.onScheduledItemPosted(refreshUnpointed);
  tarvo.onEmailOutreachUpdated(refreshUnpointed);
  startKeys();
  setInterval(() => {
    // The day is checked whichever tab is open, so that the calendar is right when the user
    // returns, whereas the line for the current time is only redrawn while the tab is visible.
    if (hasTurned()) refreshCalendar();
    else if (state.tab === 'calendar') nowLine.draw();
  }, MINUTE);
}

let waiting: ReturnType<typeof setTimeout> | undefined;

/**
 * Waits while the mouse pointer is on an event. Another event could take its place and be clicked by mistake.
 */
function refreshUnpointed(): void {
  // At most one timer is pending, however many updates arrive. It checks again every 500 ms until
  // the pointer has left, and then the calendar is loaded.
  clearTimeout(waiting);
  if (document.querySelector('.cal-event:hover, .cal-more:hover'))
    waiting = setTimeout(refreshUnpointed, LOOK_MS);
  else refreshCalendar();
}

/** The menu item in an agent's automation row. */
export function openCalendarItem({ id }: LiveAgent): MenuItem {
  return { label: 'Open calendar…', icon: 'cal', run: () => openScheduleForAgent(id) };
}

function openScheduleForAgent(agentId: string): void {
  // Replaces what the user had hidden before: with agents a, b and c, opening b hides a and c.
  view.hidden = new Set(filtered().flatMap(({ id }) => (id === agentId ? [] : [id])));
  const at = nextHour();
  // The next hour can be in another week, so the visible day is taken from it and not from the
  // current time.
  view.day = dayOf(at);
  activateTab('calendar');
  // The slot can only be found once the grid has been drawn, so this comes after `activateTab`.
  // Its id holds the hour, so 840 minutes give 14.
  const slot = document.getElementById(slotId(dayOf(at), Math.floor(minuteOf(at) / 60)));
  // The menu in which this was clicked must close first.
  setTimeout(() => {
    slot?.scrollIntoView({ block: 'center' });
    slot?.click();
  });
}
