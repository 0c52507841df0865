// The bands behind the events: they show when agents run, with one for each rule and one-time window.

import { html, nothing } from 'lit-html';
import { icon } from '../../kit/kit.ts';
import { openScheduleEditor } from '../automation/automation.ts';
import { state } from '../state.ts';
import { isPaused, type Placed, runCount, segmentsForDay, sideBySide } from './band-rules.ts';
import { topOf } from './event-mark.ts';
import { colorOf, shownAgents, shownDays, view } from './view.ts';

/** Shorter bands have no room for a label. */
const LABELLED_MINUTES = 45;
const MIN_HEIGHT = 4;

export function bandsOn(day: number) {
  return sideBySide(shownItems().flatMap((item) => segmentsForDay(item, day))).map((band) =>
    drawBand(band, day),
  );
}

/** The schedules of the agents that the calendar shows. */
export function shownItems() {
  const shown = new Set(shownAgents().map(({ id }) => id));
  return view.catalog?.items.filter(({ agentId }) => shown.has(agentId)) ?? [];
}

function drawBand(band: Placed, day: number) {
  const { item, rule, startMin, endMin, column, columns } = band;
  const { agentId } = item;
  const isOnce = rule.type === 'temporary';
  const paused = isPaused(band);
  const name = `${item.agentName || 'Agent'} · ${paceOf(band).join(' · ')}${paused ? ' · paused' : ''}`;
  const place = `left:${(column / columns) * 100}%;width:${100 / columns}%;--agent:${colorOf(agentId)}`;
  const height = Math.max(MIN_HEIGHT, topOf(endMin) - topOf(startMin));
  const edit = () => {
    const agent = state.agentsMap.get(agentId);
    if (agent) openScheduleEditor(agent);
  };
  return html`<i class="cal-band ${isOnce ? 'once' : ''} ${paused ? 'paused' : ''}" style="top:${topOf(startMin)}px;height:${height}px;${place}"></i>${
    endMin - startMin >= LABELLED_MINUTES
      ? html`<button
          class="cal-band-label ${startMin === 0 ? 'inside' : ''}"
          tabindex="-1"
          style="top:${topOf(startMin)}px;${place}"
          aria-label="Edit this schedule: ${name}"
          data-tip=${name}
          @click=${edit}
        >${icon(isOnce ? 'clock' : 'refresh')}${columns === 1 && isFirstDay(band, day) ? paceOf(band).map((part, index) => html`<span>${index > 0 ? '· ' : ''}${part}</span>`) : nothing}</button>`
      : nothing
  }`;
}

/** The first day of the week on which the rule is visible. Only this one has a text label. */
function isFirstDay({ item, rule }: Placed, day: number): boolean {
  const first = shownDays().find((one) => segmentsForDay(item, one).some((segment) => segment.rule === rule));
  return first === day;
}

function paceOf(band: Placed): string[] {
  const minutes = Number(band.rule.frequencyMinutes) || 0;
  const runs = runCount(band);
  const every = minutes > 60 && minutes % 60 === 0 ? `every ${minutes / 60}h` : `every ${minutes} min`;
  return [
    minutes === 60 ? 'hourly' : every,
    ...(runs > 0 ? [`~${runs} ${runs === 1 ? 'run' : 'runs'}`] : []),
  ];
}
