// The table of all published and sent actions of the period, newest first.

import { html, nothing } from 'lit-html';
import type { ActivityAction, AnalyticsRange } from '../../../shared/shared.ts';
import { failedState, openOutside, region } from '../../kit/kit.ts';
import { agentChoices, channelChoices, type Filter, readOptions } from './choices.ts';
import { fullMomentLabel, METHODS, momentLabel } from './labels.ts';

/**
 * Shows the action log as a table that can be filtered by channel and agent and extended page by
 * page. The period, filter and row limit are kept at module level, so they outlast a redraw, and
 * each change of them leads to read, which fetches the rows and draws the region again. The period
 * comes from outside through showActivity, the filter from the two selects.
 */
const PAGE = 500;

let range: AnalyticsRange = 'all';
let filter: Filter = { channel: '', agentId: '' };
/** Undefined until the rows were loaded. */
let rows: ActivityAction[] | 'failed' | undefined;
/** The number of rows that are loaded at most. */
let limit = PAGE;
/**
 * Counts the requests, so that read can tell whether a newer one was started while it waited.
 */
let reads = 0;

/**
 * Shows the channel and the agent that the user has chosen. Also called whenever an agent has done something.
 */
export async function showActivity(period: AnalyticsRange): Promise<void> {
  // Only a new period goes back to the first page. A refresh after an agent's action keeps the
  // older rows the user has opened.
  if (period !== range) limit = PAGE;
  range = period;
  // The options must be there before the drawing at the end of read, which fills both selects.
  await readOptions();
  await read();
}

export const activityTable = region(
  () => html`<section class="card activity">
    <header class="titled">
      <div><h3>Confirmed activity</h3><p>Published and sent actions only</p></div>
      <select class="select" aria-label="Channel" @change=${(event: Event) => choose(event, 'channel')}>${channelChoices(filter.channel)}</select>
      <select class="select" aria-label="Agent" @change=${(event: Event) => choose(event, 'agentId')}>${agentChoices(filter.agentId)}</select>
    </header>
    ${content()}
  </section>`,
);

function content() {
  if (!rows) return nothing;
  // The retry button calls read directly and so repeats the request with the same period, filter
  // and limit.
  if (rows === 'failed') return failedState('The activity could not be read.', read);
  return rows.length > 0
    ? table(rows)
    : html`<p class="nothing" role="status">No confirmed activity matches these filters.</p>`;
}

function choose({ target }: Event, key: keyof Filter): void {
  // The key names the field to replace, and the other one is kept, so both filters apply together.
  // An empty value means no restriction and is sent as null.
  filter = { ...filter, [key]: (target as HTMLSelectElement).value };
  limit = PAGE;
  read();
}

function showOlder(): Promise<void> {
  // Raises the limit instead of asking for an offset: the second page requests 1000 rows and
  // replaces the 500 on show.
  limit += PAGE;
  return read();
}

/** If several requests are running, only the result of the last one is used. */
async function read(): Promise<void> {
  const turn = ++reads;
  const { channel, agentId } = filter;
  const found = await tarvo
    .getAnalyticsActions({ range, channel: channel || null, agentId: agentId || null, limit })
    .catch(() => 'failed' as const);
  // A late answer to an older request is dropped, since it would show rows that do not fit the
  // current filter.
  if (turn !== reads) return;
  rows = found;
  activityTable.draw();
}

/**
 * A full page hints at more: 500 rows at a limit of 500 show the button, 499 do not. If exactly
 * 500 exist, one more press gets the same rows and the button goes away.
 */
function table(actions: ActivityAction[]) {
  return html`<div class="rows"><table>
    <thead>
      <tr>
        ${['Time', 'Method', 'Recipient', 'Agent', 'Content'].map((name) => html`<th scope="col">${name}</th>`)}
        <th scope="col"><span class="unseen">Link</span></th>
      </tr>
    </thead>
    <tbody>${actions.map(row)}</tbody>
  </table></div>
  ${actions.length >= limit ? html`<button class="button quiet" @click=${showOlder}>Show older activity</button>` : nothing}`;
}

function row({
  ts,
  type,
  method,
  recipient,
  agentName,
  subject,
  content,
  destinationUrl,
  sourceUrl,
}: ActivityAction) {
  // A method that is not in METHODS falls back to an empty object, which gives the word "Post" and
  // no colour.
  const { one = 'Post', color = '' } = METHODS[method as keyof typeof METHODS] ?? {};
  // Prefers the place where the action ended up to the post it started from. With neither, the
  // cell stays empty.
  const url = destinationUrl || sourceUrl;
  return html`<tr>
    <td><time data-tip=${fullMomentLabel(ts)}>${momentLabel(ts)}</time></td>
    <td><span class="badge method" style=${color ? `--tone: ${color}` : nothing}>${type === 'connection_request' ? 'Connection request' : one}</span></td>
    <td class="cut" data-tip=${recipient || nothing}>${recipient || 'Not applicable'}</td>
    <td class="cut" data-tip=${agentName}>${agentName}</td>
    <td class="cut" data-tip=${content || nothing}>${subject ? `${subject}: ${content}` : content}</td>
    <td>${url ? html`<button class="button small" @click=${() => openOutside(url)}>View</button>` : nothing}</td>
  </tr>`;
}
