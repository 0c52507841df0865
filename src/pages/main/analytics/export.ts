// Exports actions, runs or their logs as a file for spreadsheets.

import { html, nothing } from 'lit-html';
import { type AnalyticsRange, answerTo, type ExportDataset } from '../../../shared/shared.ts';
import { numberText, openModal, showSimpleToast, workButton } from '../../kit/kit.ts';
import { agentChoices, channelChoices, options, readOptions } from './choices.ts';
import { RANGES } from './labels.ts';

type Preset = 'full' | 'metadata' | 'custom';

const DATASETS: [ExportDataset, string][] = [
  ['actions', 'Published Actions'],
  ['runs', 'Agent Runs'],
  ['logs', 'Detailed Run Logs'],
];
const PRESETS: [Preset, string][] = [
  ['full', 'Full logs'],
  ['metadata', 'Metadata only'],
  ['custom', 'Custom'],
];
/**
 * Puts "Last" before each label except the one for all time: "7 days" turns into "Last 7 days",
 * while "All time" stays as it is.
 */
const PERIODS = RANGES.map(({ key, label }): [AnalyticsRange, string] => [
  key,
  key === 'all' ? label : `Last ${label}`,
]);

/** Kept until the page is closed, except the period and the columns. */
const choice = {
  dataset: 'actions' as ExportDataset,
  range: '24h' as AnalyticsRange,
  channel: '',
  agentId: '',
  preset: 'full' as Preset,
  columns: new Set<string>(),
};

/**
 * Only exactly 1 takes the singular, so an empty result reads "0 rows". Used for the running count
 * and for the message after saving.
 */
const rows = (count: number) => `${numberText(count)} ${count === 1 ? 'row' : 'rows'}`;

export async function openExport(range: AnalyticsRange): Promise<void> {
  let count = '';
  // Number of the latest count request. An answer that belongs to a lower number is dropped in
  // countRows.
  let counts = 0;
  choice.range = range;

  // Read anew from `choice` for each request, so that the count and the saved file follow the same
  // filters. An empty channel or agent is sent as null, and column names are sent only for the
  // custom preset.
  const payload = () => {
    const { dataset, range, channel, agentId, preset, columns } = choice;
    const fields = preset === 'custom' ? [...columns] : [];
    return { dataset, range, channel: channel || null, agentId: agentId || null, preset, fields };
  };
  // Must run after every change of `choice`, because the number shown beside the buttons is not
  // derived from anything else.
  const countRows = async () => {
    const turn = ++counts;
    count = 'Calculating rows…';
    modal.draw();
    const text = await tarvo.getAnalyticsExportCount(payload()).then(
      (answer) => rows(answer.count),
      () => 'Could not count rows',
    );
    // Answers can arrive out of order. If the channel is changed while count 1 is pending, count 2
    // starts; when answer 1 comes last, 1 differs from 2 and it does not overwrite the newer text.
    if (turn !== counts) return;
    count = text;
    modal.draw();
  };
  // Column keys belong to one dataset, so the set is built again from the current dataset instead
  // of keeping keys that it may not have.
  const checkAllColumns = () => {
    choice.columns = new Set(columns().map(([key]) => key));
  };

  const save = async () => {
    const answer = await answerTo(tarvo.exportAnalyticsCsv(payload()));
    if (answer.ok) {
      modal.close();
      showSimpleToast(`Exported ${rows(answer.count)}.`);
    } else if (!answer.canceled) {
      // A canceled export says nothing and leaves the modal open with its choices; a failed one
      // leaves it open too, but shows why.
      showSimpleToast(answer.error || 'Export failed.');
    }
  };

  const choose =
    (key: 'dataset' | 'range' | 'channel' | 'agentId' | 'preset') =>
    ({ target }: Event) => {
      // Has to come before checkAllColumns and countRows, since both read the new value from
      // `choice`.
      Object.assign(choice, { [key]: (target as HTMLSelectElement).value });
      if (key === 'dataset' || key === 'preset') checkAllColumns();
      countRows();
    };
  const check = (key: string) => () => {
    // Set.delete tells whether the key was there: a checked column is removed, and an unchecked
    // one is added because delete returned false.
    if (!choice.columns.delete(key)) choice.columns.add(key);
    countRows();
  };

  const field = (
    label: string,
    key: Parameters<typeof choose>[0],
    choices: unknown,
  ) => html`<label class="field">
    <span>${label}</span><select class="select" @change=${choose(key)}>${choices}</select>
  </label>`;
  const entries = (all: [string, string][], chosen: string) =>
    all.map(([key, label]) => html`<option value=${key} .selected=${key === chosen}>${label}</option>`);

  const modal = openModal({
    id: 'analytics-export-modal',
    title: 'Export analytics',
    body: () => {
      const { dataset, range, channel, agentId, preset, columns: checked } = choice;
      return html`<div class="export">
        <p class="dim">Choose exactly what leaves this device.</p>
        ${field('Dataset', 'dataset', entries(DATASETS, dataset))}
        ${field('Period', 'range', entries(PERIODS, range))}
        ${field('Channel', 'channel', channelChoices(channel))}
        ${field('Agent', 'agentId', agentChoices(agentId))}
        ${field('Fields', 'preset', entries(PRESETS, preset))}
        ${
          preset === 'custom'
            ? html`<fieldset>
                <legend class="unseen">Columns</legend>
                ${columns().map(
                  ([key, name]) => html`<label class="check">
                    <input type="checkbox" .checked=${checked.has(key)} @change=${check(key)} />${name}
                  </label>`,
                )}
              </fieldset>`
            : nothing
        }
        ${
          preset === 'metadata'
            ? nothing
            : html`<p class="banner waiting"><span>Full logs can include recipient identities and complete message content.</span></p>`
        }
      </div>`;
    },
    actions: () => html`
      <span class="aside dim" role="status">${count}</span>
      <button class="button" @click=${() => modal.close()}>Cancel</button>
      ${workButton({
        label: 'Save CSV',
        waiting: 'Saving…',
        look: 'primary',
        disabled: choice.preset === 'custom' && choice.columns.size === 0,
        run: save,
      })}`,
  });

  // The modal is already open while this waits. Columns can only be checked once the options are
  // there; after a failure nothing is counted, and the next opening tries to load them again.
  if (await readOptions()) {
    checkAllColumns();
    countRows();
  }
}

/** The columns of the chosen dataset. */
function columns(): [key: string, header: string][] {
  // Empty until the options are loaded, which leaves the custom preset without checkboxes.
  return options?.datasets[choice.dataset].columns ?? [];
}
