// The modal to create and change the business profile, from the company's web site or by hand.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../../shared/shared.ts';
import { icon, type Overlay, openModal, showSimpleToast, textField, workButton } from '../../kit/kit.ts';
import { emailBook, refreshEmails } from '../emails/emails.ts';
import { isMailboxGone, onMailboxes, readMailboxes } from '../mailboxes/mailboxes.ts';
import { onAgentsChange, readAgents } from '../state.ts';
import { deleteOutreachProfile, mayDelete, NEEDED } from './deleting.ts';
import { profileFields, SITE_EXAMPLE } from './fields.ts';
import { fieldsOf, fromSite, type ProfileForm, problemOf, profileForm } from './form.ts';
import { outreachProfile } from './profile.ts';
import './business-profile.css';

/**
 * Leads through setting up or editing the profile in one modal. Without a profile it starts with
 * the site step, where analyze has the web site read and fills the form, or enterByHand skips
 * that; with a profile it starts with the review step. Changes are collected in `typed`, which
 * lies over the stored values, and save sends both merged. This variable holds the open modal, so
 * that the two listeners below can redraw it.
 */
let modal: Overlay | undefined;

onMailboxes(() => modal?.draw());
onAgentsChange(() => modal?.draw());

export function openOutreachProfileModal(): void {
  // Whether a profile existed on opening decides the title, the buttons and the first step for as
  // long as the modal is open. It also fills the form if the agent can no longer be found later.
  const profile = outreachProfile();
  let typed: Partial<ProfileForm> = {};
  const form = {
    name: 'profile',
    /**
     * Fields that the user has not changed always show the stored values, since the profile can also be
     * changed elsewhere.
     */
    get values(): ProfileForm {
      return { ...profileForm(outreachProfile() ?? profile), ...typed };
    },
    change(changes: Partial<ProfileForm>) {
      typed = { ...typed, ...changes };
      draw();
    },
  };
  // A form of its own, so the address stays apart from the profile's fields until enterByHand or
  // analyze copies it there.
  const site = {
    name: 'site',
    values: { address: form.values.productUrl },
    change(changes: { address?: string }) {
      Object.assign(site.values, changes);
      draw();
    },
  };
  let step: 'site' | 'review' = profile ? 'review' : 'site';
  let error = '';
  // `opened` is only declared further down, so this must not run before openModal has returned; it
  // would throw.
  const draw = () => opened.draw();

  function setOutreachProfileReviewStep(showReview: boolean): void {
    step = showReview ? 'review' : 'site';
    error = '';
    // Comes before the lookups, which need the elements of the new step. `preventScroll` keeps the
    // focus from moving the view away from the top again.
    draw();
    opened.element.querySelector('.modal')?.scrollTo(0, 0);
    opened.element.querySelector<HTMLElement>('[autofocus]')?.focus({ preventScroll: true });
  }

  function enterByHand(): void {
    const productUrl = site.values.address.trim();
    // An empty address is left out, as it would wipe a URL typed in the review step before going
    // back.
    if (productUrl) form.change({ productUrl });
    setOutreachProfileReviewStep(true);
  }

  function fail(text: string): void {
    error = text;
    draw();
  }

  async function analyze(): Promise<void> {
    const address = site.values.address.trim();
    if (!address) return fail('Enter your product website first.');
    fail('');
    const answer = await answerTo(tarvo.analyzeOutreachProfile({ url: address }));
    if (!answer.ok) {
      // If the user has gone on by hand while the site was read, the failure is not shown.
      if (step === 'site') fail(answer.error || 'Could not analyze that website.');
      return;
    }
    const found = fromSite(answer.profile, address);
    // If the user has typed something in the meantime, it is kept.
    const written = step === 'review' ? Object.entries(typed).filter(([, value]) => value) : [];
    // What was written comes last and wins: with “Free demo” typed as the offer and “Trial” found,
    // “Free demo” stays. Emptied fields do not count as written and take what was found. In the
    // site step nothing counts, so a second analysis after “Back” replaces the earlier values.
    form.change({ ...found, ...Object.fromEntries(written) });
    tarvo.trackEvent({
      event: 'outreach_profile_generation_reviewed',
      properties: { has_proof_points: Boolean(answer.profile.proofPoints) },
    });
    if (step === 'site') setOutreachProfileReviewStep(true);
    else draw();
  }

  async function save(): Promise<void> {
    const { values } = form;
    const problem = problemOf(values);
    // Also called with an empty text, which removes the message of an earlier attempt.
    fail(problem);
    if (problem) return;
    // A mailbox that was deleted in the meantime cannot be the default.
    const isGone = isMailboxGone(values.emailAccountId);
    // Spreading `false` adds nothing, so the mailbox is emptied only if it is gone; fieldsOf then
    // turns the empty string into null.
    const fields = fieldsOf({ ...values, ...(isGone && { emailAccountId: '' }) });
    const answer = await answerTo(tarvo.saveOutreachProfile(fields));
    if (!answer.ok) return fail(answer.error || 'Could not save the profile.');
    // Set before the lists are read again, because the actions of campaigns take the agent's id
    // from here.
    emailBook.agentId = answer.profile.id;
    opened.close();
    showSimpleToast('Business Profile saved.');
    await readAgents();
    await refreshEmails();
  }

  async function remove(): Promise<void> {
    if (await deleteOutreachProfile()) opened.close();
  }

  const title = () => {
    if (profile) return 'Edit Business Profile';
    return step === 'site' ? 'Set up Business Profile' : 'Review Business Profile';
  };
  const count = () => (profile ? 'Manual edit' : step === 'site' ? 'Step 1 of 2' : 'Step 2 of 2');

  const buttons = () => html`
    ${error ? html`<p class="error" role="alert">${error}</p>` : nothing}
    ${
      profile
        ? html`<button class="button danger quiet" ?disabled=${!mayDelete()} data-tip=${mayDelete() ? 'Delete this Business Profile' : NEEDED} @click=${remove}>Delete profile</button>`
        : nothing
    }
    <span class="aside"></span>
    <button class="button quiet" @click=${() => opened.askToClose()}>Cancel</button>
    ${
      step === 'site'
        ? html`<button class="button" @click=${enterByHand}>Enter manually</button>
            ${workButton({ label: 'Analyze website →', waiting: 'Reading website…', look: 'primary', run: analyze })}`
        : html`${profile ? nothing : html`<button class="button" @click=${() => setOutreachProfileReviewStep(false)}>Back</button>`}
            ${workButton({ label: 'Save Business Profile', waiting: 'Saving…', look: 'primary', run: save })}`
    }`;

  const opened: Overlay = openModal({
    id: 'eo-profile-modal',
    kicker: 'Outreach foundation',
    title,
    subtitle: 'Shared business context for every outreach campaign.',
    size: 'wide',
    sticky: true,
    guarded: true,
    tools: () => html`<span class="step-count">${count()}</span>`,
    // Enter in the address field submits this form. The browser's own submit would load a page, so
    // it is stopped and the main button in the footer is clicked instead.
    body: () =>
      step === 'review'
        ? profileFields(form)
        : html`<form
            class="from-site"
            @submit=${(event: Event) => {
              event.preventDefault();
              opened.element.querySelector<HTMLElement>('footer .primary')?.click();
            }}
          >
            ${icon('sparkle')}
            <h3>Start with your website</h3>
            <p class="dim">Tarvo AI will read the public site and prepare your business description, proof points, offer, voice, and outreach defaults for review.</p>
            ${textField(site, {
              label: 'Product website',
              name: 'address',
              placeholder: SITE_EXAMPLE,
              first: true,
              hint: 'Profile generation is included with Tarvo AI. It does not use your model or API credits.',
            })}
          </form>`,
    actions: buttons,
    onClose() {
      // Compares first, so that closing an older modal does not drop the reference to a newer one.
      if (modal === opened) modal = undefined;
    },
  });
  modal = opened;
  // Not awaited, so the modal is usable at once. `modal` is already set, so the listener for
  // mailboxes can redraw the choices when they arrive.
  readMailboxes();
  tarvo.trackEvent({
    event: profile ? 'outreach_profile_edit_opened' : 'outreach_profile_setup_started',
    properties: {},
  });
}
