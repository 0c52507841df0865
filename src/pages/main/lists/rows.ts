// The rows of a list. Each shows why it has not got an e-mail, and how to solve that.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import { type IpcResult, LIST_ISSUE_STATUSES, type ListRow, type PayloadOf } from '../../../shared/shared.ts';
import { failedState, isDone, showSimpleToast, workButton } from '../../kit/kit.ts';
import { emailBook } from '../emails/emails.ts';
import { lists, listsChanged, loadEmailListIssues, refreshEmailLists } from './known-lists.ts';
import { labelOf, toneOf } from './labels.ts';

/**
 * Draws the open rows of a campaign's list, each with the actions that fit its status. The rows
 * come from the campaign's drawer in `lists`, which `loadEmailListIssues` fills. An action sends a
 * request and, if it succeeds, `done` reads the lists again, which also reloads the open drawers.
 * What the user types is kept in `lists.typed` by row, so it outlasts these redrawings.
 */
export function listRows(campaignId: string) {
  const drawer = lists.drawers.get(campaignId);
  const { rows, hasFailed, hasMore } = drawer ?? {};
  // Checked before `rows`, since rows from an earlier successful read may still be in the drawer.
  if (hasFailed) return failedState('The rows could not be read.', () => loadEmailListIssues(campaignId));
  if (!rows) return nothing;
  // The statuses are compared by identity, so the remark only appears if the drawer holds this
  // very array and not a copy.
  if (rows.length === 0) {
    // When no row has the selected status any more, its button is gone too, so no rows are shown.
    return drawer?.statuses === LIST_ISSUE_STATUSES
      ? html`<p class="dim">No rows need attention.</p>`
      : nothing;
  }
  // Keyed by id, so that an input keeps its element and focus when rows above it disappear.
  return html`<ul class="list-rows">${repeat(rows, ({ id }) => id, row)}</ul>
    ${hasMore ? workButton({ label: 'Show more', look: 'small', run: showMore }) : nothing}`;

  async function showMore(): Promise<void> {
    // Has to happen before loading, which starts again at the first page and reads `pages` pages:
    // after one click, two.
    if (drawer) drawer.pages = (drawer.pages ?? 1) + 1;
    await loadEmailListIssues(campaignId);
  }
}

function row(one: ListRow) {
  const { rowIndex, contactName, foundName, company, domain, status, failReason } = one;
  const person = contactName || foundName;
  // `rowIndex` counts from 0, so a row without any name at index 0 is called "Row 1".
  const who = person || company || domain || `Row ${rowIndex + 1}`;
  const email = status === 'drafted' ? one.foundEmail : one.contactEmail;
  // The company is only added after a person's name. Without a person it is already the title, and
  // would appear twice.
  const more = [person && company, email].filter(Boolean).join(' · ');
  return html`<li>
    <div>
      <p><b class="cut" data-tip=${who}>${who}</b>${more ? html`<span class="cut dim" data-tip=${more}>${more}</span>` : nothing}</p>
      ${failReason ? html`<small>${failReason}</small>` : nothing}
    </div>
    <span class="badge ${toneOf(status)}">${labelOf(status)}</span>
    <span class="fix">${fix(one)}</span>
  </li>`;
}

/**
 * Rows being processed and drafted rows get no action.
 */
function fix(one: ListRow) {
  const { id, status } = one;
  const again = (label: string, more?: Partial<Retry>) =>
    workButton({ label, look: 'small', run: () => retry({ rowId: id, ...more }) });
  const skip = workButton({
    label: 'Skip',
    look: 'small quiet',
    run: () => done(tarvo.emailListRowSkip({ agentId: agentId(), rowId: id })),
  });
  switch (status) {
    case 'no_email':
      return html`${typed(one, 'Enter their email…', 'Use email', useEmail)} ${skip}`;
    case 'no_domain':
      return html`${typed(one, 'company website…', 'Use website', useWebsite)} ${skip}`;
    case 'low_score':
      return html`${again('Draft anyway', { forceDraft: true })} ${skip}`;
    case 'failed':
      return html`${again('Retry')} ${skip}`;
    case 'skipped':
    case 'duplicate':
    case 'suppressed':
    case 'already_emailed':
      // The reason why the row was skipped may no longer apply.
      return again('Retry');
    case 'pending':
      return skip;
    default:
      return nothing;
  }
}

function typed(
  { id }: ListRow,
  placeholder: string,
  label: string,
  use: (rowId: string, text: string) => unknown,
) {
  // A function, so that the text is read on submit and not when the row was drawn.
  const text = () => (lists.typed.get(id) ?? '').trim();
  const submit = (event: Event) => {
    // Otherwise the browser would submit the form itself and load the page anew.
    event.preventDefault();
    use(id, text());
  };
  return html`<form @submit=${submit}>
    <input
      class="input"
      spellcheck="false"
      autocomplete="off"
      placeholder=${placeholder}
      aria-label=${placeholder}
      .value=${lists.typed.get(id) ?? ''}
      @input=${(event: Event) => lists.typed.set(id, (event.target as HTMLInputElement).value)}
    />
    <button class="button small">${label}</button>
  </form>`;
}

type Retry = PayloadOf<'email-list-row-retry'>;
const agentId = () => emailBook.agentId ?? '';

/**
 * Needs one @, no spaces, and a dot in the domain with at least two characters after it: the
 * domain "b.co" passes, "b.c" does not.
 */
const ADDRESS = /^[^\s@]+@[^\s@]+\.[^\s@]{2,}$/;

function useEmail(rowId: string, manualEmail: string): void {
  if (ADDRESS.test(manualEmail)) retry({ rowId, manualEmail });
  else showSimpleToast('Enter a valid email address first.');
}

const WEBSITE = /^\S+\.\S{2,}$/;

/** Also accepts an e-mail address, for a person without a company. */
function useWebsite(rowId: string, manualDomain: string): void {
  // Tested first, because an e-mail address also matches `WEBSITE`.
  if (ADDRESS.test(manualDomain)) retry({ rowId, manualEmail: manualDomain });
  else if (WEBSITE.test(manualDomain)) retry({ rowId, manualDomain });
  else showSimpleToast('Enter the company website first.');
}

async function retry(row: Omit<Retry, 'agentId'>): Promise<void> {
  await done(tarvo.emailListRowRetry({ agentId: agentId(), ...row }));
}

async function done(request: Promise<IpcResult>): Promise<void> {
  // After a failure nothing is read again, and the rows stay as they are.
  if (!(await isDone(request))) return;
  listsChanged();
  await refreshEmailLists();
}
