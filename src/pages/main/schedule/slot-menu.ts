// An hour in the calendar, and its menu for planning something.

import { html } from 'lit-html';
import type { LiveAgent } from '../../../shared/shared.ts';
import { localFormat, logo, type MenuItem, menuButton, platformBrand } from '../../kit/kit.ts';
import { agentName } from '../agent-name.ts';
import { openBlockDialog } from './block-dialog.ts';
import { dayOf, momentOn } from './days.ts';
import { openComposeModal } from './details/details.ts';
import { planRun } from './moves.ts';
import { shownAgents, shownDays } from './view.ts';
import { isWriter } from './writers.ts';

const slotLabel = localFormat({
  weekday: 'short',
  hour: 'numeric',
  minute: '2-digit',
});

/**
 * In hours, unlike the constant of the same name in `schedule.ts`, which is in minutes.
 */
const MORNING = 9;

export const slotId = (day: number, hour: number) => `slot-${day}-${hour}`;

/** The day and hour of a button in the grid. */
export function slotOf({ id }: Element): { day: number; hour: number } {
  // Reverses `slotId`: `slot-20000-9` gives NaN, 20000 and 9, and the first is dropped. Neither
  // number may be negative, since a minus sign would add another part.
  const [, day, hour] = id.split('-').map(Number);
  return { day, hour };
}

export function hourSlot(day: number, hour: number) {
  const at = momentOn(day, hour);
  const label = slotLabel(at);
  return menuButton(slotId(day, hour), {
    id: slotId(day, hour),
    content: html`<span class="unseen">${label}</span>`,
    look: 'cal-cell',
    beside: true,
    tabIndex: isEntry(day, hour) ? 0 : -1,
    head: html`<p class="menu-head">${label}</p>`,
    items: () => itemsAt(at),
  });
}

/** The hour that is reached with Tab. The others are reached with the arrow keys. */
function isEntry(day: number, hour: number): boolean {
  const today = dayOf(Date.now());
  const days = shownDays();
  // If today is visible, the entry is the current hour, otherwise nine o'clock on the first
  // visible day. Without an entry, Tab would skip the hours, since the others have a `tabIndex` of
  // -1.
  return days.includes(today)
    ? day === today && hour === new Date().getHours()
    : day === days[0] && hour === MORNING;
}

function itemsAt(at: number): (MenuItem | 'line')[] {
  const agents = shownAgents();
  // `shownAgents` falls back to all listed agents when all are hidden, so an empty list means that
  // none is listed.
  if (agents.length === 0) return [{ label: 'No agents available', disabled: true, run() {} }];
  const writes: MenuItem[] = agents.some(isWriter)
    ? [
        {
          label: 'Create post…',
          icon: 'pencil',
          run: () => openComposeModal({ at }),
        },
      ]
    : [];
  return [
    ...writes,
    { label: 'Schedule repeated runs…', icon: 'refresh', run: () => openBlockDialog({ from: at }) },
    { label: 'AI schedule (soon)', icon: 'sparkle', disabled: true, run() {} },
    'line',
    ...agents.map((agent) => runItem(agent, at)),
  ];
}

function runItem(agent: LiveAgent, at: number): MenuItem {
  return {
    label: `Run ${agentName(agent)}`,
    icon: 'play',
    mark: logo(platformBrand(agent.platform)),
    // Hours that have passed are offered, too. `planRun` then asks first: at 9:20, the slot of
    // 9:00 needs a confirmation.
    run: () => planRun(agent, at),
  };
}
