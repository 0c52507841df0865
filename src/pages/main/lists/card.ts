// The progress of the work on a campaign's list, with buttons to start and stop it.

import { html, nothing } from 'lit-html';
import {
  LIST_ISSUE_STATUSES,
  type ListRowStatus,
  type ListStatus,
  listIssues,
} from '../../../shared/shared.ts';
import {
  confirmDialog,
  failedState,
  icon,
  isDone,
  region,
  showSimpleToast,
  workButton,
} from '../../kit/kit.ts';
import { isList, setRunning } from '../campaigns/campaigns.ts';
import { emailBook, selectedEmailCampaign } from '../emails/emails.ts';
import { clayButton } from './clay.ts';
import { lists, listsChanged, loadEmailListIssues, onListsChange, refreshEmailLists } from './known-lists.ts';
import { labelOf, toneOf } from './labels.ts';
import { listRows } from './rows.ts';

/**
 * Draws the card for a campaign's list and runs the actions behind its buttons. The state is in
 * the shared `lists` object: the lists themselves, the open drawers, the live messages and the
 * failures. Actions that reach the main process go through `isDone`, stop if it reports a failure,
 * and otherwise end with `refreshEmailLists`. Opening or hiding rows only changes `lists.drawers`
 * and then announces this with `listsChanged`.
 */
const LONGEST_GOAL = 90;

/**
 * The order of the cases matters. A list that is found is drawn even if `hasFailed` is set, and
 * nothing is drawn while the lists are not loaded. Only after that does a missing list mean that
 * it was removed or that the campaign never had one.
 */
export const listCard = region((campaignId: string) => {
  const list = lists.emailLists?.find((one) => one.campaignId === campaignId);
  if (list) return card(list);
  if (lists.hasFailed) return failedState('The list could not be read.', refreshEmailLists);
  if (!lists.emailLists) return nothing;
  const campaign = selectedEmailCampaign();
  return html`<p class="no-list dim">${campaign && isList(campaign) ? REMOVED : 'This open-web campaign discovers prospects during agent runs.'}</p>`;
});

const REMOVED = 'This list was removed. Drafts that were in the review queue are still there.';

onListsChange(() => listCard.draw());

/**
 * The line below the counts shows one state at a time. Rows in processing win over the pause, so
 * after a stop the live message stays until they are finished. Only then does the offer to resume
 * appear, if rows are pending. In all other cases a recorded failure is shown, if there is one.
 */
function card(list: ListStatus) {
  const { campaignId, name, total, byStatus, draining, paused, personalize } = list;
  const { pending = 0, processing = 0 } = byStatus;
  // Rows with issues count as done too, since no work is waiting for them. With 40 rows, 10
  // pending and 2 processing, 28 are done and the bar stands at 70. An empty list stays at 0
  // instead of dividing by zero.
  const done = total - pending - processing;
  const counts = Object.entries(byStatus) as [ListRowStatus, number][];
  return html`<section class="card list-card" aria-label=${name}>
    <header>
      <h3 class="cut" data-tip=${name}>${name}</h3>
      <span
        class="badge ${personalize ? 'good' : ''}"
        data-tip=${
          personalize
            ? 'The agent researches each contact and references something specific in their email'
            : 'Emails are written from your campaign context and list columns only — no per-contact research'
        }
      >${personalize ? '✦ Personalized' : 'Template-based'}</span>
      <span class="tools">${actions(list, pending)}</span>
    </header>
    <p class="dim">${about(list)}</p>
    ${goal(list)}
    <progress class="progress" max="100" value=${total > 0 ? Math.round((done * 100) / total) : 0} aria-label="Done"></progress>
    <div class="counts">${counts.filter(([, count]) => count > 0).map((count) => chip(list, ...count))}</div>
    ${
      draining || processing > 0
        ? html`<p class="dim live" role="status"><i class="dot accent live"></i>${lists.live.get(campaignId) ?? 'Working through your list…'}</p>`
        : paused && pending > 0
          ? rest()
          : failure(campaignId)
    }
    ${listRows(campaignId)}
  </section>`;
}

/** After the user has stopped the work, it can be resumed here. */
function rest() {
  const campaign = selectedEmailCampaign();
  if (!campaign) return nothing;
  const resume = async () => {
    // The campaign must be running again before its rows are processed, so nothing starts if
    // `setRunning` fails.
    if (await setRunning(campaign, true)) await start(campaign.id);
  };
  return html`<p class="dim live">
    <i class="dot waiting"></i>This campaign is paused, and its queued rows wait.
    ${workButton({ label: 'Resume', look: 'small primary', run: resume })}
  </p>`;
}

function failure(campaignId: string) {
  const reason = lists.failures.get(campaignId);
  return reason
    ? html`<p class="remark bad" role="status">${icon('warn')} <span>Stopped: ${reason}</span></p>`
    : nothing;
}

/**
 * Parts that are empty or false drop out before the joining, so no separator is left over. An
 * example is "120 contacts · leads.csv · 2 context docs".
 */
function about({ listType, total, fileName, contextFiles }: ListStatus): string {
  const documents = contextFiles.length;
  return [
    `${total} ${listType === 'company' ? 'companies' : 'contacts'}`,
    fileName,
    documents > 0 && `${documents} context doc${documents > 1 ? 's' : ''}`,
  ]
    .filter(Boolean)
    .join(' · ');
}

function goal({ goal }: ListStatus) {
  if (!goal) return nothing;
  // A goal of exactly 90 characters is shown whole. From 91 on it is cut, and the full text moves
  // to the tooltip.
  const short = goal.length > LONGEST_GOAL ? `${goal.slice(0, LONGEST_GOAL)}…` : goal;
  return html`<p data-tip=${short === goal ? nothing : goal}>${short}</p>`;
}

function actions(list: ListStatus, pending: number) {
  const { campaignId, listType, draining, paused } = list;
  const issues = listIssues(list);
  // Compares the array itself, which works because `show` stores the very array it was given.
  // Passing a copy of `LIST_ISSUE_STATUSES` would break this. The button stays at zero issues
  // while the drawer is open, so that it can still be closed.
  const showsIssues = lists.drawers.get(campaignId)?.statuses === LIST_ISSUE_STATUSES;
  // "Review issues" is first, so that the others do not move when it appears.
  return html`
    ${
      issues > 0 || showsIssues
        ? html`<button class="button small" aria-expanded=${showsIssues} @click=${() => show(campaignId, LIST_ISSUE_STATUSES)}>${
            showsIssues ? 'Hide issues' : `Review issues (${issues})`
          }</button>`
        : nothing
    }
    ${draining ? workButton({ label: 'Stop', look: 'small', run: () => stop(campaignId) }) : nothing}
    ${
      !draining && !paused && pending > 0
        ? workButton({
            label: listType === 'company' ? 'Find contacts & draft' : 'Personalize now',
            look: 'small primary',
            run: () => start(campaignId),
          })
        : nothing
    }
    ${clayButton(campaignId)}
    <button
      class="icon-button small quiet"
      aria-label="Remove this list"
      data-tip="Remove this list (drafts already in the queue are kept)"
      @click=${() => remove(campaignId)}
    >${icon('close')}</button>`;
}

/** Shows the rows with this status, so that the user can see the result for each. */
function chip({ campaignId }: ListStatus, status: ListRowStatus, count: number) {
  const { statuses } = lists.drawers.get(campaignId) ?? {};
  return html`<button
    class="badge ${toneOf(status)}"
    aria-expanded=${statuses?.length === 1 && statuses[0] === status}
    @click=${() => show(campaignId, [status])}
  >${count} ${labelOf(status).toLowerCase()}</button>`;
}

/** The same button also hides the rows. */
function show(campaignId: string, statuses: readonly ListRowStatus[]): void {
  // Compares the contents, because `chip` passes a new array on each click and the identities
  // would never match. Without a drawer the left side is undefined, which equals no string, so the
  // rows are opened.
  const isShown = lists.drawers.get(campaignId)?.statuses.join() === statuses.join();
  if (isShown) lists.drawers.delete(campaignId);
  else lists.drawers.set(campaignId, { statuses });
  listsChanged();
  loadEmailListIssues(campaignId);
}

/**
 * A function, so that the agent is read at the time of the click and not when the module loads.
 */
const scope = (campaignId: string) => ({ agentId: emailBook.agentId ?? '', campaignId });

async function start(campaignId: string): Promise<void> {
  if (!(await isDone(tarvo.emailListProcess(scope(campaignId))))) return;
  showSimpleToast("Personalizing your list — drafts appear in the queue as they're ready.");
  await refreshEmailLists();
}

async function stop(campaignId: string): Promise<void> {
  if (!(await isDone(tarvo.emailListPause({ campaignId })))) return;
  showSimpleToast('Stopping — remaining rows are kept for later.');
  await refreshEmailLists();
}

async function remove(campaignId: string): Promise<void> {
  const question = 'Remove this list? Drafts already in your review queue are kept.';
  if (!(await confirmDialog(question, { yes: 'Remove', danger: true }))) return;
  if (!(await isDone(tarvo.emailListDelete(scope(campaignId))))) return;
  // Forgets the drawer only after the deletion has succeeded, so a failed attempt leaves the open
  // rows as they are.
  lists.drawers.delete(campaignId);
  await refreshEmailLists();
}
