// A chart that exists as long as its canvas and can get new data. For screen readers, the same numbers are in
// a table.

import {
  BarController,
  BarElement,
  CategoryScale,
  Chart,
  type ChartConfiguration,
  Filler,
  Legend,
  LinearScale,
  LineController,
  LineElement,
  PointElement,
  Tooltip,
} from 'chart.js';
import { html, noChange } from 'lit-html';
import { AsyncDirective } from 'lit-html/async-directive.js';
import { directive, type ElementPart } from 'lit-html/directive.js';
import { numberText } from '../../kit/kit.ts';

/** Call this once. Sets the fonts and colours of all charts. */
export function startCharts(): void {
  // Chart.js draws only with the parts registered here. A new chart type or scale must be added to
  // this list, or creating the chart throws an error.
  Chart.register(
    BarController,
    BarElement,
    CategoryScale,
    Filler,
    Legend,
    LinearScale,
    LineController,
    LineElement,
    PointElement,
    Tooltip,
  );
  // A canvas cannot use CSS variables, so their values are read from the page here. They are read
  // once, so charts keep the colours that applied at this moment.
  const page = getComputedStyle(document.body);
  const token = (name: string) => page.getPropertyValue(name);
  const { defaults } = Chart;
  defaults.font.family = page.fontFamily;
  defaults.color = token('--dim');
  defaults.borderColor = token('--line');
  defaults.maintainAspectRatio = false;
  // Users who ask their system for less motion get no animation at all, the others a short one.
  if (matchMedia('(prefers-reduced-motion: reduce)').matches) defaults.animation = false;
  else Object.assign(defaults.animation, { duration: 200 });
  Object.assign(defaults.plugins.tooltip, {
    backgroundColor: token('--hovered'),
    borderColor: token('--line-strong'),
    borderWidth: 1,
    bodyColor: token('--text'),
    titleColor: token('--text'),
    multiKeyBackground: 'transparent',
    usePointStyle: true,
    boxHeight: 8,
    boxPadding: 4,
    padding: 10,
    cornerRadius: 8,
  });
}

export interface ChartData {
  /** Caption of the table for screen readers. */
  caption: string;
  /** What the labels stand for, such as days. */
  unit: string;
  /**
   * Labels and the values of each series belong together by index, so they must have the same
   * length and order.
   */
  labels: string[];
  series: { name: string; color: string; values: number[]; look?: object }[];
}

export type ChartKind = Pick<ChartConfiguration<'line' | 'bar'>, 'type' | 'options'>;

/**
 * The canvas is hidden from screen readers because its content is only pixels. The table beside it
 * is built from the same data object, so the two cannot drift apart.
 */
export function chart(data: ChartData, kind: ChartKind) {
  const { caption, unit, labels, series } = data;
  return html`<div class="chart"><canvas aria-hidden="true" ${drawn(data, kind)}></canvas></div>
    <div class="unseen">
      <table>
        <caption>${caption}</caption>
        <thead><tr><th scope="col">${unit}</th>${series.map(({ name }) => html`<th scope="col">${name}</th>`)}</tr></thead>
        <tbody>${labels.map(
          (label, index) => html`<tr>
            <th scope="row">${label}</th>${series.map(({ values }) => html`<td>${numberText(values[index])}</td>`)}
          </tr>`,
        )}</tbody>
      </table>
    </div>`;
}

/**
 * Ties a Chart.js object to the life of its canvas: created at the first update, given new data at
 * later ones, destroyed when lit-html takes the canvas out and built again if it comes back.
 */
class Drawing extends AsyncDirective {
  chart: Chart | undefined;
  again = () => {};

  /**
   * The work is done in update, which gets the element. noChange tells lit-html to leave the
   * canvas as it is.
   */
  override render(_data: ChartData, _kind: ChartKind): unknown {
    return noChange;
  }

  /**
   * look is spread last, so a series can override the colours set from its own color.
   */
  override update({ element }: ElementPart, [{ labels, series }, { type, options }]: [ChartData, ChartKind]) {
    const data = {
      labels,
      datasets: series.map(({ name, color, values, look }) => ({
        label: name,
        data: values,
        borderColor: color,
        backgroundColor: color,
        ...look,
      })),
    };
    // Replaced at each update, so that a later reconnect draws the newest data and not that of the
    // first drawing.
    this.again = () => {
      this.chart = new Chart(element as HTMLCanvasElement, { type, data, options });
    };
    if (this.chart) {
      // The existing chart is kept and moves to the new values. Only the data is exchanged: the
      // type and options stay as they were at creation.
      this.chart.data = data;
      this.chart.update();
    } else {
      this.again();
    }
    return noChange;
  }

  override disconnected(): void {
    // Chart.js refuses a second chart on a canvas that is still in use, so the old one must be
    // destroyed before reconnected can make another.
    this.chart?.destroy();
    this.chart = undefined;
  }

  override reconnected(): void {
    this.again();
  }
}

const drawn = directive(Drawing);
