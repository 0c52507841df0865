// Whom the agents reached: over time by method, and by channel.

import { html } from 'lit-html';
import type { ActivitySummary } from '../../../shared/shared.ts';
import { type ChartKind, chart } from './chart.ts';
import { bucketLabel, channelLabel, METHODS, withoutGaps } from './labels.ts';

/**
 * Turns the summary of a period into two cards: lines of people over time, one for each method,
 * and bars of people by channel. Each function reshapes its rows into labels and values of equal
 * length and passes them to chart together with fixed options. Nothing is kept between calls, so
 * the same summary gives the same charts.
 */
const AMBER = '#f59e0b';
const BRIGHT_AMBER = '#fbbf24';

export function charts({ series, byChannel }: ActivitySummary) {
  // Channels without people would only add empty bars. If none is left, a sentence takes the place
  // of the chart.
  const reached = byChannel.filter(({ people }) => people > 0);
  return html`<div class="charts">
    <section class="card">
      <header class="titled"><div><h3>Unique people reached over time</h3><p>Deduplicated per time bucket</p></div></header>
      ${overTime(series)}
    </section>
    <section class="card">
      <header class="titled"><div><h3>Reach by channel</h3><p>Unique people</p></div></header>
      ${reached.length > 0 ? byPlace(reached) : html`<p class="nothing">Nobody was reached in this time.</p>`}
    </section>
  </div>`;
}

function overTime(rows: ActivitySummary['series']) {
  // Several methods can share a bucket, so duplicates are removed before the time axis is made.
  const buckets = withoutGaps([...new Set(rows.map(({ bucket }) => bucket))]);
  // Bucket and method together form the key, as neither alone identifies a row.
  const people = new Map(rows.map(({ bucket, method, people }) => [`${bucket} ${method}`, people]));
  // With only one point there is no line, so the point itself must be visible.
  const pointRadius = buckets.length === 1 ? 4 : 0;
  // Every method gets a line, even without rows, so the legend stays the same in all periods. A
  // bucket with only 3 DMs gives 3 on that line and 0 on the others. The ending 26 on the colour
  // is its opacity in hex, 38 of 255 or about 15 %, so overlapping areas stay visible.
  return chart(
    {
      caption: 'Unique people reached over time',
      unit: 'Time',
      labels: buckets.map(bucketLabel),
      series: Object.entries(METHODS).map(([method, { many, color }]) => ({
        name: many,
        color,
        values: buckets.map((bucket) => people.get(`${bucket} ${method}`) ?? 0),
        look: { backgroundColor: `${color}26`, fill: true, tension: 0.3, pointRadius, borderWidth: 2 },
      })),
    },
    LINES,
  );
}

/**
 * The bars follow the order of the rows as given; nothing is sorted here.
 */
function byPlace(rows: ActivitySummary['byChannel']) {
  return chart(
    {
      caption: 'Reach by channel',
      unit: 'Channel',
      labels: rows.map(({ channel }) => channelLabel(channel)),
      series: [
        {
          name: 'Unique people',
          color: AMBER,
          values: rows.map(({ people }) => people),
          look: { hoverBackgroundColor: BRIGHT_AMBER, borderRadius: 4, maxBarThickness: 22 },
        },
      ],
    },
    BARS,
  );
}

/**
 * Used for the axis that counts people in both charts. It starts at zero and has whole numbers
 * only, since there are no half people.
 */
const PEOPLE = { beginAtZero: true, border: { display: false }, ticks: { precision: 0 } };

/**
 * With mode "index" and intersect off, pointing anywhere in the chart shows the values of all
 * methods for the nearest bucket. That matters because the points usually have radius 0 and could
 * hardly be hit.
 */
const LINES: ChartKind = {
  type: 'line',
  options: {
    interaction: { mode: 'index', intersect: false },
    plugins: {
      legend: {
        position: 'bottom',
        labels: { usePointStyle: true, pointStyle: 'circle', boxHeight: 6, padding: 16 },
      },
    },
    scales: {
      x: { grid: { display: false }, ticks: { maxTicksLimit: 8, maxRotation: 0 } },
      y: PEOPLE,
    },
  },
};

/**
 * indexAxis "y" lays the bars on their side, so the people axis is x here, unlike in LINES. A
 * legend would only repeat the single series.
 */
const BARS: ChartKind = {
  type: 'bar',
  options: {
    indexAxis: 'y',
    plugins: { legend: { display: false } },
    scales: { x: PEOPLE, y: { grid: { display: false } } },
  },
};
