// The four numbers at the top, each compared with the previous period.

import { html } from 'lit-html';
import type { ActivityCount, ActivitySummary, AnalyticsRange } from '../../../shared/shared.ts';
import { numberText } from '../../kit/kit.ts';

export type Summary = ActivitySummary & { range: AnalyticsRange };

export function figures(summary: Summary) {
  const count = (key: ActivityCount) => numberText(summary.totals[key]);
  // The default plural adds an "s"; irregular words pass their own. With 1 reply this gives "1
  // reply", with 0 or 2 it gives "0 replies" or "2 replies".
  const counted = (key: ActivityCount, one: string, many = `${one}s`) =>
    `${count(key)} ${summary.totals[key] === 1 ? one : many}`;
  const figure = (key: ActivityCount, label: string, detail: string) => html`<div class="card">
    <dt>${label}</dt>
    <dd><b>${count(key)}</b>${change(summary, key)}<small>${detail}</small></dd>
  </div>`;
  return html`<dl class="figures">
    ${figure('unique_people', 'Unique people reached', 'Deduplicated within each channel')}
    ${figure('public_people', 'Engaged publicly', `${counted('comments', 'comment')}, ${counted('replies', 'reply', 'replies')}`)}
    ${figure('direct_people', 'Contacted directly', `${counted('dms', 'DM')}, ${counted('emails', 'email')}`)}
    ${figure('content', 'Content published', 'Posts published by your agents')}
  </dl>`;
}

/**
 * The order of the tests matters: without an earlier period to compare with, a difference would
 * mean nothing, so the badge says "All available" for all time and "New" for any other range.
 */
function change({ range, hasPriorData, deltas }: Summary, key: ActivityCount) {
  const badge = (text: string, look = '') => html`<span class="badge ${look}">${text}</span>`;
  if (!hasPriorData) return badge(range === 'all' ? 'All available' : 'New');
  // A missing difference counts as 0 and shows "No change".
  const delta = deltas[key] || 0;
  if (delta === 0) return badge('No change');
  // The arrow carries the sign, so a difference of -3 is negated and shown as "▼ 3".
  return delta > 0 ? badge(`▲ ${numberText(delta)}`, 'good') : badge(`▼ ${numberText(-delta)}`, 'bad');
}
