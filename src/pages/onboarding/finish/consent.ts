// The terms of use. The user has to accept them before the first agent is saved.

import { html, nothing } from 'lit-html';
import { answerTo, TERMS_VERSION } from '../../../shared/shared.ts';
import { showTermsModal } from '../../kit/kit.ts';
import { editor } from '../editor.ts';

/**
 * Stays 'unknown' until findOut has an answer. The checkbox is drawn only for 'required', so
 * nothing appears while the check runs, and it disappears once the state is 'accepted'.
 */
let state: 'unknown' | 'required' | 'accepted' = 'unknown';
/**
 * The one check of this page. It is kept as a promise so that entering the step again does not
 * repeat it, and so that saving can wait for it.
 */
let asking: Promise<void> | undefined;
/**
 * Starts with the version built into the app and is replaced by the current one when an answer
 * names it. The same value is shown to the user, sent with the acceptance and added to events.
 */
let version = TERMS_VERSION;
let isTicked = false;
/**
 * Stays true after the box is unticked, so ticking, unticking and ticking again is tracked once.
 */
let wasTicked = false;
let problem = '';
let draw = () => {};

const track = (event: string, more = {}) => {
  const { agentId, platform = '' } = editor.agent;
  const properties = { agent_id: agentId, platform, terms_version: version, ...more };
  tarvo.trackEvent({ event, properties });
};

/** For an agent that was already finished, the terms were accepted then. */
const isNeeded = () => editor.agent.onboardingComplete !== true;

export function prepareRiskConsent(redraw: () => void): void {
  draw = redraw;
  if (isNeeded()) asking ??= findOut();
}

async function findOut(): Promise<void> {
  const answer = await answerTo(tarvo.getTermsAcceptance());
  if (answer.ok) version = answer.currentVersion || version;
  // A failed check counts as 'required': the user may be asked once more, but is not let through
  // without a known acceptance.
  state = answer.ok && answer.accepted ? 'accepted' : 'required';
  if (state === 'required') track('platform_risk_disclosure_shown');
  if (!answer.ok) problem = 'Could not verify acceptance. Check your connection, then try saving again.';
  draw();
}

/** True when the agent may be saved. Otherwise the user was told why not. */
export async function ensureRiskConsentAccepted(): Promise<boolean> {
  if (!isNeeded()) return true;
  // A click on the save button may come before the check has ended. Without this wait, the state
  // would still be 'unknown' and a user who accepted earlier would be told to tick a box.
  await asking;
  if (state === 'accepted') return true;
  if (!isTicked) {
    askForTick();
    return false;
  }
  problem = '';
  const { agentId, platform = '' } = editor.agent;
  const answer = await answerTo(tarvo.acceptTerms({ termsVersion: version, agentId, platform }));
  if (answer.ok) {
    state = 'accepted';
    return true;
  }
  // A refusal that names a version means that another text applies now. The tick was for the old
  // text, so it is cleared, and the next attempt sends the new version. Any other failure keeps
  // the tick, so the user can simply save again.
  if (answer.currentVersion) {
    version = answer.currentVersion;
    isTicked = false;
    problem = 'The Terms were updated. Review them and check the box again.';
  } else problem = 'Could not record acceptance. Check your connection and try again.';
  track('platform_risk_acceptance_failed', { reason: answer.error || 'unknown' });
  draw();
  return false;
}

/** Scrolls to the checkbox, which may be outside a small window. */
function askForTick(): void {
  problem = 'Tick this box to save your agent.';
  // Drawn before the elements are looked up, so that the message belongs to the strip that is
  // scrolled into view.
  draw();
  document.getElementById('risk-consent-strip')?.scrollIntoView({ block: 'nearest' });
  document.getElementById('risk-consent-checkbox')?.focus();
}

export function consentStrip() {
  if (!isNeeded() || state !== 'required') return nothing;
  const tick = ({ target }: Event) => {
    isTicked = (target as HTMLInputElement).checked;
    if (isTicked && !wasTicked) track('platform_risk_checkbox_checked');
    wasTicked ||= isTicked;
    problem = '';
    draw();
  };
  const read = () => {
    track('platform_risk_terms_opened');
    showTermsModal(version);
  };
  return html`<section class="card consent ${problem ? 'wanted' : ''}" id="risk-consent-strip">
    <p>
      <b>Use Tarvo responsibly.</b> Tarvo is designed for thoughtful, limited outreach. DMs require a manual send by the
      user, outreach is capped, and AI actions include review steps and built-in limits. Social platforms set their own
      rules and may limit automated activity or, in some cases, account access. Please review messages and follow
      platform rules and applicable laws.
    </p>
    <div class="check">
      <input type="checkbox" id="risk-consent-checkbox" .checked=${isTicked} @change=${tick} />
      <span>
        <label for="risk-consent-checkbox">I agree to the</label>
        <button type="button" class="link" id="risk-terms-link" @click=${read}>Terms of Service</button>
        <label for="risk-consent-checkbox">and acknowledge the third-party platform risks described above.</label>
      </span>
    </div>
    ${problem ? html`<p class="remark bad" id="risk-consent-error" role="alert">${problem}</p>` : nothing}
  </section>`;
}
