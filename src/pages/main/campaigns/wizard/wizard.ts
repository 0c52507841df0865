// The wizard for a campaign whose people the agent finds itself.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../../../shared/shared.ts';
import { type Overlay, openModal } from '../../../kit/kit.ts';
import {
  openOutreachProfileModal,
  outreachProfile,
  refreshOutreachAiModelLabels,
} from '../../business-profile/business-profile.ts';
import { emailActionError, emailBook, readCampaigns } from '../../emails/emails.ts';
import { mailboxes, onMailboxes, readMailboxes } from '../../mailboxes/mailboxes.ts';
import { openEmailCampaign } from '../place.ts';
import { recommendPlan } from './plan.ts';
import {
  campaignOf,
  LAST_STEP,
  missingIn,
  newWizard,
  rememberWizardValues,
  type WizardForm,
} from './state.ts';
import { isTone, STEPS } from './steps.ts';
import './wizard.css';

/**
 * What the open wizard does when mailboxes were read, or undefined while none is open.
 */
let mailboxesRead: (() => void) | undefined;

// Registered once when the module loads. Each wizard only replaces the function behind it, so
// opening the wizard repeatedly does not pile up listeners.
onMailboxes(() => mailboxesRead?.());

/**
 * Opens the wizard, or the profile dialog if there is no profile or agent to launch a campaign
 * with. The functions inside share `wizard` and `values`: they change these objects and then call
 * `draw`, which renders the dialog from them.
 */
export function openCampaignWizard(): void {
  const profile = outreachProfile();
  const { agentId } = emailBook;
  if (!profile || !agentId) {
    openOutreachProfileModal();
    return;
  }
  const wizard = newWizard(profile);
  const { values } = wizard;
  // The starting tone may be one that the form does not offer; it is then cleared to ''.
  if (!isTone(values.tone)) values.tone = '';
  const draw = () => modal.draw();
  const form = {
    name: 'wizard',
    values,
    change(changes: Partial<WizardForm>) {
      // Collects the sources that were switched on or off, those in exactly one of the two lists.
      // From A, B to B, C, the sources A and C count as touched and B does not. This has to happen
      // before `Object.assign`, after which the old list is gone.
      const { sources } = changes;
      if (sources) {
        const changed = [...values.sources, ...sources].filter(
          (id) => !(values.sources.includes(id) && sources.includes(id)),
        );
        for (const id of changed) wizard.touched.add(id);
      }
      Object.assign(values, changes);
      // After a change, the shown error may no longer apply.
      wizard.error = '';
      draw();
    },
  };
  const isOpen = () => modal.element.isConnected;

  function setStep(step: number): void {
    Object.assign(wizard, { step, error: '' });
    // Coming back to step 2 with a plan does not request another one; for that there is the
    // button.
    if (step === 2 && !wizard.plan) plan();
    draw();
    const panel = modal.element.querySelector<HTMLElement>('.modal');
    panel?.scrollTo(0, 0);
    // Focus moves to the panel because the content under it was replaced. `preventScroll` keeps
    // this from undoing the scroll to the top.
    panel?.focus({ preventScroll: true });
  }

  /** Only one recommendation is requested at a time. */
  function plan(): void {
    // `??=` evaluates the right side only when nothing is pending. The stored promise includes the
    // `finally`, so whoever awaits it continues after `planning` has been cleared.
    wizard.planning ??= recommendPlan(wizard, profile as NonNullable<typeof profile>, {
      draw,
      isOpen,
    }).finally(() => {
      wizard.planning = undefined;
      draw();
    });
    draw();
  }

  async function next(): Promise<void> {
    wizard.isBusy = true;
    draw();
    // A pending plan is awaited first, so that the check for missing values runs after it has
    // settled. Without one, this continues at once.
    if (wizard.step === 2) await wizard.planning;
    wizard.isBusy = false;
    wizard.error = missingIn(wizard);
    if (wizard.error) return draw();
    tarvo.trackEvent({
      event: 'outreach_campaign_step_completed',
      properties: { source_mode: 'organic', step: wizard.step },
    });
    setStep(wizard.step + 1);
  }

  async function launch(): Promise<void> {
    wizard.isBusy = true;
    draw();
    const campaign = campaignOf(wizard, profile as NonNullable<typeof profile>);
    const answer = await answerTo(tarvo.saveEmailCampaign({ agentId: agentId as string, campaign }));
    wizard.isBusy = false;
    draw();
    // The wizard stays open with its values, so the user can try again.
    if (!answer.ok) return emailActionError(answer);
    tarvo.trackEvent({
      event: 'outreach_campaign_launched',
      properties: {
        campaign_id: answer.id,
        source_mode: 'organic',
        sequence_length: campaign.steps?.length,
        recipient_timezone: values.recipientTimezone,
      },
    });
    // Read before the wizard closes itself, since afterwards it could not tell whether the user
    // had closed it during the save. Somebody who left is not taken to the new campaign.
    const isAwaited = isOpen();
    modal.close();
    await readCampaigns();
    if (isAwaited) await openEmailCampaign(answer.id);
  }

  const modal: Overlay = openModal({
    id: 'campaign-wizard',
    kicker: 'New open-web campaign',
    title: () => STEPS[wizard.step - 1].title,
    subtitle: () => STEPS[wizard.step - 1].text,
    size: 'wide',
    sticky: true,
    guarded: true,
    tools: () => html`<span class="step-count">Step ${wizard.step} of ${LAST_STEP}</span>`,
    body: () => html`<progress class="progress" max=${LAST_STEP} value=${wizard.step} aria-hidden="true"></progress>
      <div class="wizard-step">${STEPS[wizard.step - 1].content({ wizard, profile, form, rethink: plan })}</div>`,
    actions() {
      const { step, isBusy } = wizard;
      const error = wizard.error && missingIn(wizard); // disappears when nothing is missing
      const { note, next: label } = STEPS[step - 1];
      const isLast = step === LAST_STEP;
      return html`${step > 1 ? html`<button class="button" ?disabled=${isBusy} @click=${() => setStep(step - 1)}>Back</button>` : nothing}
        ${error ? html`<p class="error" role="alert">${error}</p>` : nothing}
        <span class="aside faint">${note}</span>
        <button class="button primary" ?disabled=${isBusy} aria-busy=${isBusy} @click=${isLast ? launch : next}>${label}</button>`;
    },
    onClose() {
      rememberWizardValues(values);
      // Otherwise a later read of the mailboxes would still draw or change this closed wizard.
      mailboxesRead = undefined;
    },
  });

  /** Selects the profile's mailbox, or else the first one. */
  mailboxesRead = () => {
    const all = mailboxes();
    const emailAccountId = all[0]?.id ?? '';
    const isThere = all.some(({ id }) => id === values.emailAccountId);
    // A selected mailbox that still exists is kept. The second condition covers an empty list with
    // nothing selected, where both ids are '' and nothing has to change. In the other cases
    // `form.change` draws by itself.
    if (isThere || emailAccountId === values.emailAccountId) draw();
    else form.change({ emailAccountId });
  };
  // Started after `mailboxesRead` is set, so that the result reaches this wizard.
  readMailboxes();
  refreshOutreachAiModelLabels();
  tarvo.trackEvent({ event: 'outreach_campaign_create_started', properties: { source_mode: 'organic' } });
}
