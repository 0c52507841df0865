// The five steps of the wizard.

import { html, nothing } from 'lit-html';
import type { LiveAgent } from '../../../../shared/shared.ts';
import { checkField, choiceField, type Form, textField } from '../../../kit/kit.ts';
import {
  aiModelRow,
  outreachProfileDisplayName,
  profileText,
} from '../../business-profile/business-profile.ts';
import { mailboxes, mailboxName, mailboxWith, openMailboxes } from '../../mailboxes/mailboxes.ts';
import { sequenceSteps, sourcesOf } from '../changes.ts';
import { SEARCH_SOURCES } from '../discovery.ts';
import { sequenceRows } from '../sequence.ts';
import { sourcePicker } from '../sources.ts';
import type { Wizard, WizardForm } from './state.ts';

/**
 * What the wizard hands to the content of a step at each draw. In `openCampaignWizard`,
 * `form.values` and `wizard.values` are the same object, so a change made through the form in one
 * step is what a later step reads from the wizard.
 */
export interface StepContext {
  wizard: Wizard;
  profile: LiveAgent;
  form: Form<WizardForm>;
  /**
   * Asks for a new audience plan. The wizard passes its own `plan` here, which does not start a
   * second request while one is pending.
   */
  rethink(): void;
}

/**
 * The text and content of one step. `title` and `text` become the heading of the dialog, while
 * `next` and `note` go to its footer.
 */
interface Step {
  title: string;
  text: string;
  /** The label of the button that continues. */
  next: string;
  note: string;
  /**
   * Called again at each draw, so it has to read the current values from the context and keep
   * nothing itself.
   */
  content(context: StepContext): unknown;
}

/**
 * Has to stand above `STEPS`, which reads it while the module loads.
 */
const LATER = 'You can change this later';

/**
 * Steps are counted from 1, so step 2 is `STEPS[1]`. The order matters beyond this array:
 * `setStep` in the wizard requests a plan on entering step 2, the audience step, and `LAST_STEP`
 * decides where the button launches instead of continuing. Adding or moving a step means checking
 * both. The content functions may stand further down because function declarations are hoisted.
 */
export const STEPS: readonly Step[] = [
  {
    title: 'Campaign goal',
    text: 'Name the outcome. We’ll turn it into an outreach plan next.',
    next: 'Build audience plan →',
    note: 'Takes about 2 minutes',
    content: goal,
  },
  {
    title: 'Audience and angle',
    text: 'Confirm who to reach and how to approach them.',
    next: 'Set up sequence →',
    note: LATER,
    content: audience,
  },
  {
    title: 'Email sequence',
    text: 'Choose how the conversation unfolds over time.',
    next: 'Choose sending schedule →',
    note: LATER,
    // The three rows are passed in the order of the conversation. How many e-mails result is
    // counted by `sequenceSteps` in the review step.
    content: ({
      form,
    }) => html`<p class="dim">Choose one to three emails. Every generated draft still waits for review.</p>
      ${sequenceRows(form, [
        ['Initial email', 'Personalized introduction and campaign ask'],
        ['Gentle follow-up', 'Briefly references the first email'],
        ['Close the loop', 'Low-pressure final check-in'],
      ])}`,
  },
  {
    title: 'Sending schedule',
    text: 'Set the sending account and a sensible delivery window.',
    next: 'Review campaign →',
    note: LATER,
    content: sending,
  },
  {
    title: 'Review and launch',
    text: 'Check everything before the agent starts researching.',
    next: 'Launch campaign',
    note: 'Nothing sends without review',
    content: review,
  },
];

function goal({ form, profile }: StepContext) {
  // With `||`, an empty profile text also leads to the general sentence, so the box is not left
  // blank.
  const text = profileText(profile) || 'Your saved business and voice profile will guide this campaign.';
  return html`<div>
      <h3>Start with the outcome</h3>
      <p class="dim">Keep this specific—who you want to reach and the conversation you want to start.</p>
    </div>
    ${textField(form, {
      label: 'Campaign name',
      name: 'name',
      longest: 80,
      hint: 'For your workspace only',
      placeholder: 'Founder beta outreach',
      first: true,
    })}
    ${textField(form, {
      label: 'What should this campaign achieve?',
      name: 'goal',
      rows: 3,
      hint: 'This guides prospect research and every draft.',
      placeholder: 'Invite qualified founders to try the beta and book a short feedback call.',
    })}
    <div class="well context"><b>${outreachProfileDisplayName(profile.personaName)}</b><p class="dim">${text}</p></div>
    ${aiModelRow()}`;
}

/**
 * Shows the plan next to the choices it informs. The fields stay usable while a recommendation is
 * pending; only the button for rethinking is disabled here.
 */
function audience({ wizard, form, rethink }: StepContext) {
  // `planning` is the pending promise itself, or undefined when no request runs. Comparing it with
  // undefined is therefore enough to know whether the agent is thinking.
  const { plan, planning, status, reasons } = wizard;
  return html`<header class="look-where">
      <div>
        <h3>Where should we look?</h3>
        <p class="dim">${plan?.summary || 'Using the audience and context saved in your Business Profile.'}</p>
      </div>
      <button type="button" class="button small" ?disabled=${planning !== undefined} aria-busy=${planning !== undefined} @click=${rethink}>${
        planning ? 'Rethinking...' : 'Rethink plan'
      }</button>
    </header>
    <p class="dim small">Pick any combination. Tarvo AI marks the ones it recommends for this goal.</p>
    <p class="plan-status ${status.look}" role="status">${status.look === 'thinking' ? html`<span class="spinner"></span>` : nothing}${status.text}</p>
    ${sourcePicker(form, { reasons, isThinking: planning !== undefined, add: '+ Add another search' })}
    <div class="well always">
      <div>
        <b>Research every company website</b>
        <p class="dim">Open the site, collect public phone/contact details, find the owner or decision-maker, then try personal work-email patterns.</p>
      </div>
      <span class="badge good">Always on</span>
    </div>
    ${checkField(form, {
      label: 'Use a generic inbox such as hello@ only when no named contact can be found',
      name: 'allowRoleAddresses',
      look: 'check',
    })}
    <div class="pair">
      ${textField(form, {
        label: 'Campaign offer or angle',
        name: 'offer',
        placeholder: 'A faster way to run founder-led outreach',
      })}
      ${choiceField(form, { label: 'Tone', name: 'tone', options: TONES })}
    </div>`;
}

/**
 * Each pair is the stored value and its label. The stored values are also what `isTone` compares
 * with, so after renaming one, a wizard that starts with the old value has its tone cleared. This
 * constant may stand below `audience`, which reads it only when a step is drawn, after the module
 * has loaded.
 */
const TONES = [
  ['warm and direct', 'Warm & direct'],
  ['curious and low-key', 'Curious & low-key'],
  ['professional', 'Professional'],
  ['casual and playful', 'Casual & playful'],
] as const;

/**
 * Compares with the stored value and not the label: 'warm and direct' is a tone, 'Warm & direct'
 * is not.
 */
export const isTone = (tone: string) => TONES.some(([value]) => value === tone);

function sending({ form }: StepContext) {
  const accounts = mailboxes();
  const options = accounts.map((account) => [account.id, mailboxName(account)] as const);
  // Without any mailbox, the only option has the value '', which is also what the wizard selects
  // when the list is empty. The button below then leads to the place where an account can be
  // connected.
  return html`${choiceField(form, {
    label: 'Sending account',
    name: 'emailAccountId',
    options: options.length > 0 ? options : [['', 'Connect a sending account first']],
  })}
    ${
      accounts.length === 0
        ? html`<button type="button" class="button small connect" @click=${openMailboxes}>Sending accounts</button>`
        : nothing
    }
    ${checkField(form, {
      label: "Schedule in each recipient's timezone when their location is known",
      name: 'recipientTimezone',
      look: 'check',
    })}
    <div class="short-fields">
      ${textField(form, { label: 'Send window starts', name: 'sendWindowStart', type: 'time' })}
      ${textField(form, { label: 'Send window ends', name: 'sendWindowEnd', type: 'time' })}
      ${textField(form, { label: 'Campaign starts', name: 'startDate', type: 'date' })}
    </div>
    <p class="dim">Scheduling controls suggested send times. Every email remains review-first.</p>`;
}

/**
 * Only reads the values. To correct something, the user goes back to the step that has the field.
 */
function review({ wizard: { values } }: StepContext) {
  const account = mailboxWith(values.emailAccountId);
  const sources = sourcesOf(values);
  const { length } = sequenceSteps(values);
  // The sources are listed in the order of `SEARCH_SOURCES`, not in the order in which they were
  // picked: with sources A, B, C in that list and C, A picked, the line reads 'A, C'. An account
  // id that no longer belongs to a mailbox is shown as 'No account selected'.
  const lines = [
    ['Goal', values.goal.trim()],
    [
      'Research plan',
      SEARCH_SOURCES.filter(({ id }) => sources.includes(id))
        .map(({ label }) => label)
        .join(', '),
    ],
    [
      'Contact quality',
      values.allowRoleAddresses ? 'Generic inbox allowed as fallback' : 'Named contacts only',
    ],
    ['Sequence', length === 1 ? '1 email' : `${length} emails`],
    ['Sending account', account ? mailboxName(account) : 'No account selected'],
  ];
  return html`<section class="well summary">
    <h3>${values.name.trim()}</h3>
    <dl>${lines.map(([label, text]) => html`<div><dt>${label}</dt><dd>${text}</dd></div>`)}</dl>
  </section>`;
}
