// The three steps of the import: the file, its columns, and the campaign's settings.

import { html, nothing } from 'lit-html';
import { asSentence } from '../../../../shared/shared.ts';
import { checkField, choiceField, type Form, icon, tabs, textField, workButton } from '../../../kit/kit.ts';
import { mailboxChoices, mailboxes, openMailboxes } from '../../mailboxes/mailboxes.ts';
import {
  attentionText,
  type ImportForm,
  type ListImport,
  leftOutText,
  TARGET_FIELDS,
  type Target,
} from './state.ts';

/**
 * Draws the body of the import dialog for the step the import is at, as a lit-html template looked
 * up in `STEPS`. The templates keep no state of their own: they read `list` and `form` from the
 * context, and report edits through `change` or the form, so a new value is visible only after the
 * next drawing. Matching columns needs `list.parsed`, and the final step needs `list.problems`.
 * Until these are set, both steps draw nothing.
 */
export interface StepContext {
  list: ListImport;
  form: Form<ImportForm>;
  /**
   * Takes just the fields that differ. The templates here pass new arrays to it and do not modify
   * `list` themselves.
   */
  change(changes: Partial<ListImport>): void;
  pickFile(): Promise<void>;
  addDocuments(): Promise<void>;
}

export const TITLES: Record<ListImport['step'], string> = {
  file: 'Import a list',
  map: 'Match your columns',
  confirm: 'Ready to import',
};

/**
 * The `Record` type makes the compiler demand an entry for a step that is added to `ListImport`.
 * `map` and `confirm` are function declarations, so they can be used here above their definitions.
 */
export const STEPS: Record<ListImport['step'], (context: StepContext) => unknown> = {
  file: ({ pickFile }) => html`<div class="notice">
    ${icon('file')}
    <p>Upload a CSV of companies (we'll find the right person and their email) or contacts (we'll research each one and personalize their email). Exports from Clay, Crunchbase, Apollo, or a plain spreadsheet all work.</p>
    ${workButton({ label: 'Choose CSV file…', waiting: 'Reading…', look: 'primary', run: pickFile })}
  </div>`,
  map,
  confirm,
};

/**
 * The order of the entries is the order of the tabs. `as const` keeps each key a literal type, so
 * that the selected tab can be passed on as a `listType` instead of any string.
 */
const LIST_TYPES = {
  company: {
    key: 'company' as const,
    label: 'Company list',
    text: 'We find the founder/decision-maker and their email.',
  },
  contact: {
    key: 'contact' as const,
    label: 'Contact list',
    text: 'We research each person and personalize their email.',
  },
};

/**
 * Used by two steps. `confirm` does not check `parsed` itself, hence the `?.` here.
 */
const unaskedRemark = ({ parsed }: ListImport) =>
  parsed?.unasked
    ? html`<p class="remark waiting">${icon('warn')} <span>It is not known yet who in this list wants no emails, since your AI model could not tell: ${asSentence(parsed.unasked)} The model is asked again before anybody gets a draft.</span></p>`
    : nothing;

/**
 * Headers, targets and the cells of a sample row belong together by position, not by name, so
 * columns with equal or empty headers stay distinct. An empty header at index 2 is shown as
 * "Column 3". Empty cells are dropped before the examples are cut to two: the cells "", "Acme",
 * "", "Initech" give "Acme" and "Initech". An error whose line is 0 is shown without a line
 * number.
 */
function map({ list, change }: StepContext) {
  const { parsed, listType, targets } = list;
  if (!parsed) return nothing;
  return html`<div class="list-type">
      ${tabs({
        label: 'What the list holds',
        look: 'segments',
        selected: listType,
        select: (listType) => change({ listType }),
        tabs: Object.values(LIST_TYPES).map(({ key, label }) => ({ key, label })),
      })}
      <p class="dim">${LIST_TYPES[listType].text}</p>
    </div>
    ${parsed.errors.map(
      ({ line, msg }) =>
        html`<p class="remark waiting">${icon('warn')} <span>${line > 0 ? `Line ${line}: ` : ''}${msg}</span></p>`,
    )}
    ${unaskedRemark(list)}
    <table class="file-columns">
      <thead><tr><th>Your column</th><th>Example</th><th>Maps to</th></tr></thead>
      <tbody>${parsed.headers.map((header, column) => {
        const examples = parsed.sampleRows.map((row) => row[column]).filter(Boolean);
        return html`<tr class=${targets[column] ? '' : 'off'}>
          <th scope="row"><span class="cut" data-tip=${header}>${header || `Column ${column + 1}`}</span></th>
          <td>${examples.slice(0, 2).map((text) => html`<span class="cut" data-tip=${text}>${text}</span>`)}</td>
          <td>${targetChoice(header, targets, column, change)}</td>
        </tr>`;
      })}</tbody>
    </table>`;
}

function targetChoice(header: string, targets: Target[], column: number, change: StepContext['change']) {
  // `with` returns a copy in which one entry is replaced, so the array in `list` stays as it was.
  // It throws a RangeError for an index outside the array, so `targets` needs an entry for each
  // header.
  const chosen = (event: Event) =>
    change({ targets: targets.with(column, (event.target as HTMLSelectElement).value as Target) });
  // `.selected` sets the property. The attribute would only give the initial choice, and would
  // have no effect once the user has selected something.
  return html`<select class="select" aria-label="${header} maps to" @change=${chosen}>${TARGET_FIELDS.map(
    ([field, label]) => html`<option value=${field} .selected=${field === targets[column]}>${label}</option>`,
  )}</select>`;
}

/**
 * The values are strings, as in any select element. `confirm` converts the chosen one to a number.
 */
const COUNTS = [
  ['1', '1 email'],
  ['2', '2 emails'],
  ['3', '3 emails'],
] as const;

function confirm(context: StepContext) {
  const { list, form } = context;
  const { problems, values } = list;
  // The summary is built from `problems`, so there is nothing to show before the rows were
  // checked.
  if (!problems) return nothing;
  const attention = attentionText(problems);
  const leftOut = leftOutText(problems);
  // Decides which waiting times are asked for: "1" shows none, "2" only the second email's, "3"
  // both. If the value is not a number, the result is NaN, both comparisons are false, and no
  // waiting time is shown.
  const count = Number(values.count);
  return html`<div class="list-campaign">
    <div class="well summary">
      <p><b>${problems.importable} of ${problems.total} rows ready to personalize</b></p>
      ${leftOut ? html`<p>${leftOut}</p>` : nothing}
      ${
        attention
          ? html`<p class="dim">${attention}<br />These rows still import — fix or skip them from the list card.</p>`
          : nothing
      }
    </div>
    ${unaskedRemark(list)}
    ${textField(form, { label: 'List name', name: 'name', longest: 80 })}
    ${textField(form, {
      label: 'What do you want to achieve with this list?',
      name: 'goal',
      rows: 3,
      placeholder:
        'e.g. Invite these founders to try our beta and give feedback — mention we integrate with tools they already use.',
    })}
    ${documents(context)}
    ${checkField(form, {
      label: 'Personalize each email',
      name: 'personalize',
      hint: values.personalize
        ? 'On: the agent researches every contact — their website, a quick web search, public pages — to find 1–2 specific observations and weaves one into the email. Slower per contact, better reply rates.'
        : 'Off: emails are written only from your campaign context and the columns in your list. Faster and more uniform.',
    })}
    <div class="short-fields">
      ${choiceField(form, { label: 'Email sequence', name: 'count', options: COUNTS })}
      ${count > 1 ? textField(form, { label: 'Second email after', name: 'secondWait', type: 'number', range: [1, 30], hint: 'days' }) : nothing}
      ${count > 2 ? textField(form, { label: 'Third email after', name: 'thirdWait', type: 'number', range: [1, 30], hint: 'days' }) : nothing}
    </div>
    ${choiceField(form, {
      label: 'Sending account',
      name: 'emailAccountId',
      options: mailboxChoices(),
      hint: 'Every email in this list sends from this mailbox. You can change it later in campaign settings.',
    })}
    ${
      mailboxes().length === 0
        ? html`<button type="button" class="button small connect" @click=${openMailboxes}>Sending accounts</button>`
        : nothing
    }
    ${checkField(form, { label: "Suggest send times in each recipient's timezone", name: 'recipientTimezone' })}
    <div class="short-fields">
      ${textField(form, { label: 'Send window starts', name: 'sendWindowStart', type: 'time' })}
      ${textField(form, { label: 'Send window ends', name: 'sendWindowEnd', type: 'time' })}
    </div>
    <p class="dim">Drafts land in your review queue — nothing sends until you approve. Emails still send within your account's daily warmup limit.</p>
  </div>`;
}

function documents({ list, form, change, addDocuments }: StepContext) {
  const { contextDocs, values } = list;
  // `index` refers to the `contextDocs` of the same drawing, so the two must be captured together.
  // `toSpliced` leaves that array unchanged. Of two documents, removing index 0 leaves one and the
  // brief stays.
  const remove = (index: number) => {
    const left = contextDocs.toSpliced(index, 1);
    // If a document is removed, the brief is kept, since it may also be about the others. Only without any
    // document is it cleared.
    if (left.length === 0) form.change({ brief: '' });
    change({ contextDocs: left });
  };
  // The brief's field is visible while there are documents or a brief. Clearing the brief along
  // with the last document therefore also hides the field. For a document that was read in full,
  // `nothing` removes the `data-tip` attribute.
  return html`<div class="documents">
    <div>
      ${workButton({ label: html`${icon('file')}Add context docs`, waiting: 'Reading…', look: 'small', run: addDocuments })}
      ${contextDocs.map(
        (
          { fileName, truncated },
          index,
        ) => html`<span class="well" data-tip=${truncated ? 'Its beginning was read' : nothing}>
          ${icon('file')}${fileName}
          <button type="button" class="icon-button small quiet" aria-label="Remove ${fileName}" data-tip="Remove" @click=${() => remove(index)}>${icon('close')}</button>
        </span>`,
      )}
    </div>
    <small class="dim">Optional — a product brief, pitch doc, or one-pager (PDF, Word, TXT, MD, CSV). We'll condense it into a short campaign brief the agent writes from.</small>
  </div>
  ${
    contextDocs.length > 0 || values.brief
      ? textField(form, {
          label: 'Campaign brief',
          name: 'brief',
          rows: 6,
          hint: 'From your docs — edit freely.',
        })
      : nothing
  }`;
}
