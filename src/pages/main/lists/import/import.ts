// Creates a campaign from a file in three steps, and starts working on it.

import { html, nothing } from 'lit-html';
import { answerTo, type ImportedCampaign, several } from '../../../../shared/shared.ts';
import { confirmDialog, type Overlay, openModal, showSimpleToast } from '../../../kit/kit.ts';
import { openOutreachProfileModal, outreachProfile } from '../../business-profile/business-profile.ts';
import { openEmailCampaign, sequenceSteps } from '../../campaigns/campaigns.ts';
import { emailActionError, emailBook, readCampaigns } from '../../emails/emails.ts';
import { mailboxes, onMailboxes, readMailboxes } from '../../mailboxes/mailboxes.ts';
import { refreshEmailLists } from '../known-lists.ts';
import {
  type ImportForm,
  keepSendWindow,
  type ListImport,
  missingColumns,
  newImport,
  readMapping,
  suggestedTargets,
  unclearText,
} from './state.ts';
import { STEPS, type StepContext, TITLES } from './steps.ts';
import './import.css';

/**
 * Runs the import dialog, whose steps all work on one mutable `ListImport` object. `change` is the
 * way to alter it and redraw, and `setStep` builds on that. Picking a file leads to the mapping,
 * `validate` checks the mapping and leads to the confirmation, and `takeOver` creates the campaign
 * and starts the work. `steps.ts` draws the bodies and gets its callbacks through `context`.
 * `ORDER` determines the progress marks and where "Back" leads.
 */
const ORDER = ['file', 'map', 'confirm'] as const satisfies ListImport['step'][];

/**
 * Set only while the dialog is open. The single subscription below calls it, so opening the dialog
 * repeatedly does not add more listeners.
 */
let mailboxesRead: (() => void) | undefined;

onMailboxes(() => mailboxesRead?.());

export function openListImport(): void {
  const profile = outreachProfile();
  const { agentId } = emailBook;
  if (!profile || !agentId) {
    openOutreachProfileModal();
    return;
  }
  const list = newImport();
  const { values } = list;
  /** After a change, the shown error may no longer apply. */
  const change = (changes: Partial<ListImport>) => {
    // The empty error comes first, so that an error in `changes` still wins. The object is altered
    // in place, since `context` and the functions below hold references to it.
    Object.assign(list, { error: '' }, changes);
    modal.draw();
  };

  function setStep(step: ListImport['step']): void {
    change({ step });
    const panel = modal.element.querySelector<HTMLElement>('.modal');
    panel?.scrollTo(0, 0);
    panel?.focus({ preventScroll: true });
  }

  const context: StepContext = {
    list,
    change,
    form: {
      name: 'import',
      values,
      change(changes: Partial<ImportForm>) {
        Object.assign(values, changes);
        change({});
      },
    },
    async pickFile() {
      change({});
      const answer = await answerTo(tarvo.emailCsvParse({ agentId }));
      if (!answer.ok) {
        // Cancelling the file dialog is not an error, so no message is shown.
        change({ error: answer.cancelled ? '' : answer.error || 'Could not read that file.' });
        return;
      }
      const listType = answer.listTypeGuess ?? 'contact';
      change({ parsed: answer, listType, targets: suggestedTargets(answer) });
      setStep('map');
    },
    async addDocuments() {
      change({});
      const [goalText, existingBrief] = [values.goal.trim(), values.brief.trim() || undefined];
      const answer = await answerTo(tarvo.emailContextParse({ agentId, goalText, existingBrief }));
      if (!answer.ok) {
        change({ error: answer.cancelled ? '' : answer.error || 'Could not read those files.' });
        return;
      }
      // An empty answer keeps the present brief. New files are added to the earlier ones, so
      // documents can be chosen in several rounds.
      values.brief = answer.brief || values.brief;
      change({ contextDocs: [...list.contextDocs, ...answer.files] });
    },
  };

  const chosen = () => ({
    filePath: list.parsed?.filePath ?? '',
    mapping: readMapping(list.targets),
    listType: list.listType,
  });

  // Checks from cheap to costly: the columns first, then the question to the user, and only then
  // the request that validates the file. Each failure leaves the user on the mapping step.
  async function validate(): Promise<void> {
    const error = missingColumns(list);
    if (error) return change({ error });
    const question = unclearText(list);
    // The question is whether a column marks people who must get no emails, so the confirming
    // button is labelled "No". Confirming therefore means that the column is harmless and the
    // import may go on, while "Back" returns to the mapping. Swapping the labels would reverse the
    // meaning.
    if (question && !(await confirmDialog(question, { yes: 'No', no: 'Back', careful: true }))) return;
    change({ isBusy: true });
    const answer = await answerTo(tarvo.emailCsvValidate(chosen()));
    change({ isBusy: false });
    if (!answer.ok) return change({ error: answer.error || 'Could not validate the file.' });
    list.problems = answer;
    // Suggests the file name without its last extension: "leads.v2.csv" becomes "leads.v2".
    values.name = (list.parsed?.fileName ?? '').replace(/\.[^.]*$/, '');
    await readMailboxes();
    setStep('confirm');
  }

  // Returns why the import cannot start yet, or an empty string. The times are compared as text,
  // which matches the clock only if hours have two digits, as in "09:00" and "17:00". An equal
  // start and end is refused, and so is an empty one.
  function objection(): string {
    const { emailAccountId, sendWindowStart, sendWindowEnd } = values;
    if (!emailAccountId) {
      return mailboxes().length > 0
        ? 'Choose the sending account for this list.'
        : 'Connect a sending account first, from Sending accounts in the Outreach header.';
    }
    return sendWindowStart && sendWindowStart < sendWindowEnd
      ? ''
      : 'Choose a send window whose end is after its start.';
  }

  async function takeOver(): Promise<void> {
    const error = objection();
    // Shows the error or locks the buttons in a single draw, so a second click cannot import the
    // file twice.
    change({ error, isBusy: !error });
    if (error) {
      const field = values.emailAccountId ? 'sendWindowEnd' : 'emailAccountId';
      modal.element.querySelector<HTMLElement>(`#import-${field}`)?.focus();
      return;
    }
    // The agent was checked when the dialog opened, but TypeScript does not carry that check into
    // a hoisted function, hence the cast.
    const scope = { agentId: agentId as string };
    const answer = await answerTo(
      tarvo.emailCsvImport({ ...scope, ...chosen(), campaign: campaignOf(list) }),
    );
    change({ isBusy: false });
    if (!answer.ok) return emailActionError(answer);
    // Must be read before `close`. If the user has closed the dialog during the import, the
    // campaign is still created, but the view does not jump to it.
    const isAwaited = modal.element.isConnected;
    modal.close();
    const { campaignId, imported } = answer;
    // The rows are already imported here. If the start fails, the toast just leaves out that
    // research is running.
    const start = await answerTo(tarvo.emailListProcess({ ...scope, campaignId }));
    const next = " — researching now. Drafts land below as they're ready; nothing sends until you approve";
    showSimpleToast(`Imported ${several(imported, 'row')}${start.ok ? next : ''}.`);
    await readCampaigns();
    if (isAwaited) await openEmailCampaign(campaignId, 'prospects');
    await refreshEmailLists();
  }

  const modal: Overlay = openModal({
    id: 'list-import',
    kicker: 'New list campaign',
    title: () => TITLES[list.step],
    subtitle: () =>
      list.step === 'map' && list.parsed
        ? `${list.parsed.fileName} — ${several(list.parsed.rowCount, 'row')}. Match your columns so we know what's what.`
        : 'Map, validate, and configure your campaign before processing begins.',
    size: 'wide',
    sticky: true,
    guarded: true,
    tools: () => {
      const at = ORDER.indexOf(list.step);
      return html`<ol class="import-steps" aria-label="Step ${at + 1} of ${ORDER.length}">${ORDER.map(
        (_, index) => html`<li class=${index < at ? 'good' : index === at ? 'accent' : ''}></li>`,
      )}</ol>`;
    },
    body: () => STEPS[list.step](context),
    actions() {
      const { step, error, isBusy, targets } = list;
      const at = ORDER.indexOf(step);
      // The target for an ignored column is the empty string, so this counts the columns left out.
      const left = targets.filter((target) => !target).length;
      const next =
        step === 'map' ? (['Continue', validate] as const) : (['Import & personalize', takeOver] as const);
      const problem = error ? html`<p class="error" role="alert">${error}</p>` : nothing;
      // The file step has no buttons here, since `pickFile` moves on by itself. Returning early
      // also keeps `ORDER[at - 1]` from reaching below the first step.
      if (at === 0) return problem;
      return html`${problem}
        <button class="button" ?disabled=${isBusy} @click=${() => setStep(ORDER[at - 1])}>Back</button>
        ${step === 'map' && left > 0 ? html`<span class="aside faint">${several(targets.length, 'column')}, ${left} left out</span>` : html`<span class="aside"></span>`}
        <button class="button primary" ?disabled=${isBusy} aria-busy=${isBusy} @click=${next[1]}>${next[0]}</button>`;
    },
    // Keeps the chosen hours for the next import, even if this one was abandoned.
    onClose() {
      keepSendWindow(values);
      mailboxesRead = undefined;
    },
  });

  /** Selects the profile's mailbox, or else the only one. */
  mailboxesRead = () => {
    const all = mailboxes();
    const isThere = (id: string | null | undefined) => all.some((account) => account.id === id);
    // A choice that still exists is kept. With two accounts and none from the profile, the field
    // is emptied, and `objection` then asks the user to choose.
    if (!isThere(values.emailAccountId)) {
      const own = isThere(profile.emailAccountId) ? profile.emailAccountId : undefined;
      const emailAccountId = own ?? (all.length === 1 ? all[0].id : '');
      // Called often, and `change` would hide the current error. So it is only called when the mailbox has
      // really changed.
      if (emailAccountId !== values.emailAccountId) context.form.change({ emailAccountId });
    }
    modal.draw();
  };
}

function campaignOf({ values, contextDocs }: ListImport): ImportedCampaign {
  const { personalize, emailAccountId, recipientTimezone, sendWindowStart, sendWindowEnd } = values;
  const { secondWait, thirdWait } = values;
  // An unreadable or zero count becomes 1, which means no follow-ups. "2" adds the second email,
  // "3" also the third.
  const count = Number(values.count) || 1;
  const given = (text: string) => text.trim() || undefined;
  return {
    name: given(values.name),
    emailAccountId,
    listContext: given(values.goal),
    contextBrief: given(values.brief),
    contextFiles: contextDocs.map(({ fileName }) => fileName),
    personalize,
    steps: sequenceSteps({ hasSecond: count > 1, secondWait, hasThird: count > 2, thirdWait }),
    recipientTimezone,
    sendWindowStart,
    sendWindowEnd,
  };
}
