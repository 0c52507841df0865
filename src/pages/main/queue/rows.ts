// The rows of the queue. The current one shows all the information for the decision, and its buttons.

import { html, nothing } from 'lit-html';
import { guard } from 'lit-html/directives/guard.js';
import { repeat } from 'lit-html/directives/repeat.js';
import {
  ageText,
  COMMAND_KEY,
  icon,
  isUserActive,
  keepInPlace,
  logo,
  menuButton,
  platformBrand,
  region,
  removeSpacer,
} from '../../kit/kit.ts';
import { accountText, agentName } from '../agent-name.ts';
import { hasJustDecided } from '../just-decided.ts';
import { state } from '../state.ts';
import { otherView, type QueueButton, type QueueRow } from './sources.ts';
import { neighbour, onDecided, updateItems, view } from './view.ts';
import './rows.css';

export const queueRow = region((key: string) => {
  const isCurrent = view.current === key;
  const row = view.items.get(key)?.row(isCurrent);
  if (!row) return nothing;
  const agent = state.agentsMap.get(row.agentId);
  const name = agentName(agent);
  const account = agent && accountText(agent);
  return html`<article
    class="queue-row ${isCurrent ? 'current' : ''} ${row.isSettled ? 'settled' : ''}"
    data-key=${key}
    tabindex=${isCurrent ? 0 : -1}
    aria-current=${isCurrent}
    aria-label="${name}, ${row.about}"
  >
    <div class="answered">
      <header><b class="cut" data-tip=${row.about}>${row.about}</b>${
        row.place ? html`<span class="cut" data-tip=${row.place}>${row.place}</span>` : nothing
      }<time>${age(row.at)}</time></header>
      ${row.context}
    </div>
    <div class="draft">
      <header>${agent ? logo(platformBrand(agent.platform)) : nothing}<b class="cut" data-tip=${name}>${name}</b>${account ? html`<span class="cut" data-tip=${account}>${account}</span>` : nothing}<span class="mark">${row.mark}</span></header>
      <p class="text">${row.text}</p>
      ${row.notes?.map(({ text, tone = '', action }) => html`<p class="note ${tone}">${text} ${action ?? nothing}</p>`)}
    </div>
    ${isCurrent ? nothing : html`<button class="unseen" tabindex="-1" @click=${() => moveTo(key)}>Open this draft</button>`}
    ${row.panel ?? (isCurrent || view.pointed === key || row.buttons.some(({ busy }) => busy) ? buttons(key, row, isCurrent) : nothing)}
  </article>`;
});

export const age = region((at: number) => ageText(at));

/** One listener for all rows, since there may be a thousand. */
const rowAt = ({ target }: Event) =>
  (target as Element).closest<HTMLElement>('.queue-row')?.dataset.key ?? null;

export function queueRows() {
  return html`<div
    class="queue-rows"
    @click=${(event: Event) => openRow(rowAt(event) ?? view.current)}
    @pointerover=${(event: Event) => point(rowAt(event))}
    @pointerleave=${() => point(null)}
  >${rows()}</div>`;
}

/**
 * Existing rows are not drawn again here; `drawItems` does that for changed ones. For another agent, the
 * whole list is replaced, which is much faster than row by row.
 */
const rows = region(() => {
  const other = otherView(view.filter);
  if (other) return html`<div>${other.list()}</div>`;
  // Unlike `keyed`, `repeat` lets go of the rows of the list before.
  return repeat(
    [view.filter],
    (filter) => filter,
    () =>
      html`<div>${repeat(
        view.items.keys(),
        (key) => key,
        (key) => guard([key], () => queueRow(key)),
      )}</div>`,
  );
});

function buttons(key: string, row: QueueRow, isCurrent: boolean) {
  const { link, more } = row;
  // Buttons for actions that cannot be undone are only on the current row. Elsewhere, one could appear under
  // the moving mouse pointer and be clicked by mistake.
  const all = row.buttons.filter(({ careful }) => isCurrent || !careful);
  if (all.length === 0 && !more && !(link && isCurrent)) return nothing;
  const main = mainButton(row);
  // Other rows only show the button of a running action.
  const busy = isCurrent ? [] : all.filter((one) => one.busy);
  return html`<footer>${isCurrent ? (link ?? nothing) : busy.length > 0 ? nothing : whose(row)}<span class="buttons">${(
    busy.length > 0 ? busy : all
  ).map((one) =>
    one.icon ? iconButton(key, one) : textButton(key, one, one === main, isCurrent),
  )}${more && busy.length === 0 ? moreButton(key, more) : nothing}</span></footer>`;
}

/** On other rows, the buttons cover the agent's name. It must be in sight when one of them is pressed. */
function whose({ agentId }: QueueRow) {
  const agent = state.agentsMap.get(agentId);
  return (
    agent &&
    html`<span class="whose">${logo(platformBrand(agent.platform))}<b class="cut">${agentName(agent)}</b></span>`
  );
}

function mainButton({ buttons }: QueueRow): QueueButton | undefined {
  return buttons.findLast(({ key, quiet }) => !key && !quiet);
}

/** Makes the row current first, so that it keeps its buttons while the menu is open. */
function moreButton(key: string, items: NonNullable<QueueRow['more']>) {
  const open = { handleEvent: () => makeCurrent(key), capture: true };
  return html`<span class="more" @click=${open}>${menuButton(`queue-${key}`, {
    content: icon('more'),
    label: 'More actions',
    look: 'icon-button quiet small',
    items,
  })}</span>`;
}

function iconButton(key: string, button: QueueButton) {
  const { label, disabled = false, busy = false } = button;
  return html`<button
    class="icon-button quiet small"
    aria-label=${label}
    data-tip=${label}
    ?disabled=${disabled}
    aria-busy=${busy}
    @click=${(event: MouseEvent) => press(key, button, event)}
  >${busy || !button.icon ? nothing : icon(button.icon)}</button>`;
}

function textButton(key: string, button: QueueButton, isMain: boolean, isCurrent: boolean) {
  const { label, disabled = false, busy = false } = button;
  const keys = isMain ? [COMMAND_KEY, '↵'] : button.key ? [button.key] : [];
  return html`<button
    class="button small ${isMain && isCurrent ? 'primary' : ''} ${button.quiet ? 'quiet' : ''}"
    ?disabled=${disabled}
    aria-busy=${busy}
    @click=${(event: MouseEvent) => press(key, button, event)}
  >${label}${isCurrent && !busy ? keys.map((one) => html`<kbd aria-hidden="true">${one}</kbd>`) : nothing}</button>`;
}

function press(key: string, { run, careful }: QueueButton, event: MouseEvent): void {
  event.stopPropagation();
  if (careful && hasJustDecided()) return;
  makeCurrent(key);
  run();
}

/** Runs the current row's button or action for this key; false when there is none. */
export function pressKey(key: string): boolean {
  const row = currentRow();
  if (!row) return false;
  const button = row.buttons.find((one) => one.key === key);
  const run = button && !button.disabled ? button.run : row.keys?.[key];
  if (run) run();
  else if (key === MORE_KEY && row.more) openMore();
  else return false;
  return true;
}

export const MORE_KEY = 'M';

function openMore(): void {
  document.querySelector<HTMLElement>('.queue-row.current .more > button')?.click();
}

/** Clicks the main button. If the row is not in sight, only scrolls to it, so that the user can read first. */
export function pressMainButton(): void {
  const key = view.current;
  const row = currentRow();
  const button = row && mainButton(row);
  const element = key && rowElement(key);
  if (!button || button.disabled || !element || hasJustDecided()) return;
  if (!isInSight(element)) element.scrollIntoView({ block: isTooTall(element) ? 'end' : 'nearest' });
  else if (button.careful) element.querySelector<HTMLElement>('.primary')?.focus();
  else button.run();
}

function currentRow(): QueueRow | undefined {
  const row = view.current ? view.items.get(view.current)?.row(true) : undefined;
  return row?.panel ? undefined : row;
}

/** The whole row, or the end of one that is taller than the list. */
function isInSight(row: Element): boolean {
  const list = rowList()?.getBoundingClientRect();
  const { top, bottom } = row.getBoundingClientRect();
  return (
    list !== undefined &&
    bottom <= list.bottom + 1 &&
    (isTooTall(row) ? bottom >= list.bottom - 1 : top >= list.top - 1)
  );
}

const isTooTall = (row: Element) => row.clientHeight > (rowList()?.clientHeight ?? 0);

function point(key: string | null): void {
  const before = view.pointed;
  if (before === key) return;
  view.pointed = key;
  for (const one of [before, key]) if (one) queueRow.draw(one);
}

/** The row stays at the same place on the screen, even if rows above it change their height. */
export function makeCurrent(key: string | null): void {
  const before = view.current;
  if (before === key) return;
  view.hasMoved = true;
  holding([key], () => {
    view.current = key;
    for (const one of [before, key]) if (one) queueRow.draw(one);
  });
}

/** Makes a clicked row current, and scrolls until its buttons are visible. */
function openRow(key: string | null): void {
  if (key === view.current) return;
  makeCurrent(key);
  if (key) rowElement(key)?.scrollIntoView({ block: 'nearest' });
}

export function moveTo(key: string | null | undefined): void {
  if (!key) return;
  makeCurrent(key);
  const row = rowElement(key);
  removeSpacer(rowList());
  row?.focus({ preventScroll: true });
  row?.scrollIntoView({ block: 'nearest' });
}

onDecided((from) => {
  const next = neighbour(1);
  moveTo(next === from ? neighbour(-1) : next);
});

/**
 * Draws the list after items were added or removed. The row under the mouse pointer does not move; without
 * one, the row that the user is reading.
 */
export function drawRows(): void {
  const before = view.current;
  holding(inUse(), () => {
    updateItems();
    rows.draw();
    if (view.current !== before) for (const key of [before, view.current]) if (key) queueRow.draw(key);
  });
}

/** Draws changed items, whose height may change. */
export function drawItems(...keys: string[]): void {
  holding(inUse(), () => {
    for (const key of keys) queueRow.draw(key);
  });
}

/** Draws something above the list whose height may change. */
export function drawAbove(draw: () => void): void {
  holding(inUse(), draw);
}

/** The rows that must not move. Also applies while the mouse is moving towards the list. */
function inUse(): (string | null)[] {
  const isInUse = isUserActive() || document.querySelector('.queue-rows:is(:hover, :focus-within)') !== null;
  return isInUse ? [view.pointed, view.current] : [];
}

function holding(keys: (string | null)[], change: () => void): void {
  keepInPlace(
    keys.map((key) => () => (key ? rowElement(key) : null)),
    { list: rowList() },
    change,
  );
}

const rowList = () => document.querySelector<HTMLElement>('.queue-rows');

function rowElement(key: string): HTMLElement | null {
  return document.querySelector<HTMLElement>(`.queue-row[data-key="${CSS.escape(key)}"]`);
}
