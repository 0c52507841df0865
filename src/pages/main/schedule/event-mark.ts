// An event in the calendar. Past ones are filled, planned ones outlined. The details are in its tooltip.

import { html, nothing, type TemplateResult } from 'lit-html';
import type { CalendarEvent } from '../../../shared/shared.ts';
import { type IconName, icon, momentLabel } from '../../kit/kit.ts';
import { HOUR_HEIGHT } from './rows.ts';
import { colorOf, view } from './view.ts';

/** Longer texts would be cut off anyway. */
const SEEN_CHARS = 60;
const TIP_CHARS = 600;

const LOOKS: Record<string, [icon: IconName, look: string]> = {
  failed: ['close', 'failed'],
  'no-action': ['none', 'nothing'],
  fired: ['refresh', 'running'],
  completed: ['check', 'done'],
  'outreach-sent': ['mail', 'done'],
  'outreach-run': ['sparkle', 'done'],
  'scheduled-run': ['play', 'planned'],
  'scheduled-email': ['mail', 'planned'],
  'scheduled-post': ['clock', 'planned'],
};

/**
 * The style of an event. Its state is more important than its kind, so that a failed event never looks
 * planned.
 */
export function lookOf({ id, kind, status, context }: CalendarEvent): [icon: IconName, look: string] {
  if (view.posting.has(id)) return LOOKS.fired;
  if (status !== 'completed' && LOOKS[status]) return LOOKS[status];
  if (kind === 'scheduled-post' && context.awaitsApproval) return ['eye', 'planned asks'];
  if (kind === 'scheduled-post' && context.isHeld) return ['pause', 'planned paused'];
  if (status === 'paused') return ['play', 'planned paused'];
  return LOOKS[kind];
}

export function eventText(event: CalendarEvent): string {
  if (view.posting.has(event.id)) return 'Posting…';
  if (event.kind === 'scheduled-run') return `Run ${event.agentName}`;
  if (event.kind === 'outreach-run') return `${event.context.drafted || 0} drafted`;
  return event.content || event.title;
}

/** True while the event is being moved; this is then its old place. */
export const isCarried = (event: CalendarEvent) =>
  view.carried?.event.id === event.id && event.ts !== view.carried.to;

/** True for an event that can still be moved. */
export function isMovable({ id, kind, status }: CalendarEvent): boolean {
  return kind.startsWith('scheduled-') && status === 'scheduled' && !view.posting.has(id);
}

/** `isEntry`: the event can be reached with Tab. The others are reached with the arrow keys. */
export function eventMark(
  event: CalendarEvent,
  minute: number,
  column: number,
  columns: number,
  isEntry = false,
): TemplateResult {
  const { id, agentId, agentName, title, content, ts } = event;
  const [sign, look] = lookOf(event);
  const time = momentLabel(ts);
  const isHeld = event.kind === 'scheduled-post' && event.context.isHeld;
  const why = look.includes('asks') ? ', waits for your approval' : isHeld ? ', waits: agent paused' : '';
  const what = `${title}${why}`;
  return html`<button
    class="cal-event ${look} ${SIZES[columns - 1]} ${isCarried(event) ? 'left' : ''}"
    data-event=${id}
    tabindex=${isEntry ? 0 : -1}
    aria-label="${time}, ${agentName}: ${view.posting.has(id) ? 'Posting…' : what}"
    data-tip="${time} · ${agentName} · ${what}${content ? ` — ${content.slice(0, TIP_CHARS)}` : ''}"
    style="${placeStyle(minute, column, columns)};--agent:${colorOf(agentId)}"
  >${columns === 3 ? nothing : icon(sign)}${columns === 4 ? nothing : html`<b>${shortTime(ts)}</b>`}${
    columns === 1 ? html`<span class="cut">${eventText(event).slice(0, SEEN_CHARS)}</span>` : nothing
  }</button>`;
}

const SIZES = ['whole', 'half', 'third', 'fourth'];

export function placeStyle(minute: number, column: number, columns: number): string {
  return `top:${topOf(minute)}px;left:calc(${(column / columns) * 100}% + 2px);width:calc(${100 / columns}% - 3px)`;
}

export const topOf = (minute: number) => Math.round((minute / 60) * HOUR_HEIGHT);

const hasTwelveHours = new Intl.DateTimeFormat(undefined, { hour: 'numeric' }).resolvedOptions().hour12;

/** Without "am" and "pm", since the column of hours contains them. */
function shortTime(at: number): TemplateResult {
  const date = new Date(at);
  const hour = date.getHours();
  return html`<i>${hasTwelveHours ? hour % 12 || 12 : hour}</i>:${String(date.getMinutes()).padStart(2, '0')}`;
}

/** The label of an hour at the left edge. */
export function hourLabel(hour: number): string {
  return hasTwelveHours ? `${hour % 12 || 12}:00 ${hour < 12 ? 'am' : 'pm'}` : `${hour}:00`;
}
