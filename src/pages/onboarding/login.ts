// Logging in to the agent's site, in the agents' browser, which is shown in the frame on this page.

import { html, nothing } from 'lit-html';
import { accountOf, answerTo, platformChannel, type SiteAccount } from '../../shared/shared.ts';
import { icon, logIn, platformBrand, workButton } from '../kit/kit.ts';
import { browserFrame } from './browser-frame.ts';
import { change, editor } from './editor.ts';
import { persistOnboarding } from './saving.ts';
import { allSteps, goTo, type Step } from './steps.ts';

type Look = 'ready' | 'opening' | 'in' | 'known' | 'other' | 'unseen';

interface Login {
  look: Look;
  text: string;
  /** Somebody else than the agent's account, for whom the user can decide. */
  other?: SiteAccount;
}

const READY: Login = { look: 'ready', text: 'Click the button below to open the browser' };

/** Each site has its own login. */
const logins = new Map<string, Login>();
/** The agent's account when it was last compared with the login. */
let compared: string | undefined;
let draw = () => {};

const site = () => platformChannel(editor.agent.platform);
const login = () => logins.get(site()) ?? READY;
const isLoggedIn = () => ['in', 'known', 'other'].includes(login().look);
const siteName = () => {
  const { name } = platformBrand(editor.agent.platform);
  return name === 'Twitter' ? 'Twitter / X' : name;
};

const step: Step = {
  label: 'Login',
  title: () => `Log in to ${siteName()}`,
  subtitle: () =>
    'Log in right here, inside the app - your credentials stay on your machine and are never sent anywhere.',
  body,
  next: { label: () => "I'm logged in →", canPress: isLoggedIn, press: () => true },
  enter: recognize,
};

export function loginStep(redraw: () => void): Step {
  draw = redraw;
  return step;
}

/** The site has ended the login since, so this step is shown once more, and asks for a new one. */
export function logInAgain(): void {
  logins.set(site(), { look: 'ready', text: `You are logged out of ${siteName()}. Log in again.` });
  goTo(allSteps().indexOf(step) + 1);
}

/** Whether the browser is visible: while the user is logging in, or has to finish the login manually. */
const isShown = () => ['opening', 'unseen', 'other'].includes(login().look);

function show(at: string, state: Login): void {
  logins.set(at, state);
  draw();
}

/** Checks whether the user is already logged in, since all agents share the logins of their browser. */
async function recognize(): Promise<void> {
  const at = site();
  const agents = await tarvo.getAgents().catch(() => []);
  const isKnown = agents.some(
    ({ platform, loggedIn }) => loggedIn === true && platformChannel(platform) === at,
  );
  const isOutdated = isLoggedIn() && compared !== ownAccount();
  if (isOutdated || (isKnown && !logins.has(at))) {
    show(at, { look: 'known', text: `You are already logged in to ${siteName()}.` });
    void nameAccount(at, (account) => `You are already logged in to ${siteName()} as ${account}.`);
  }
}

/** The account in the agent's settings. */
function ownAccount(): string {
  const { platform, ...agent } = editor.agent;
  return platform ? accountOf({ platform, ...agent }) : '';
}

/** Shows which account is logged in, and what happens if it is not the agent's. */
async function nameAccount(at: string, name: (account: string) => string): Promise<void> {
  const { platform, confirmedAccount } = editor.agent;
  if (!platform) return;
  const before = logins.get(at);
  const own = ownAccount();
  compared = own;
  const isConfirmed = confirmedAccount?.own === own;
  const question = { platform, own, ...(isConfirmed && { confirmedAccount }) };
  const answer = await answerTo(tarvo.readLoginAccount(question));
  // The user may have moved on, or logged in again.
  if (!answer.ok || !before || logins.get(at) !== before || own !== ownAccount()) return;
  const { account, found, warning } = answer;
  if (!account && !warning) return;
  if (warning) return show(at, { look: 'other', text: warning, other: found });
  if (found) change({ confirmedAccount: { ...found, own } });
  show(at, { ...before, text: name(account) });
}

/** The user says that the account is the agent's, whatever the settings call it. */
function writeAs(account: SiteAccount): void {
  change({ confirmedAccount: { ...account, own: ownAccount() } });
  succeed(site());
}

async function open(): Promise<void> {
  const at = site();
  const platform = editor.agent.platform ?? '';
  tarvo.trackEvent({ event: 'onboarding_login_clicked', properties: { platform } });
  show(at, {
    look: 'opening',
    text: `Opening browser. Log in once ${siteName()} is there; this page notices when you have.`,
  });
  await persistOnboarding().catch(() => {});
  const answer = await answerTo(logIn(platform));
  if (answer.ok) succeed(at);
  else {
    const text = `Couldn't auto-detect login. If you're already signed in, click "I'm logged in - verify".`;
    show(at, { look: 'unseen', text: answer.error || text });
  }
}

function succeed(at: string): void {
  tarvo.trackEvent({ event: 'onboarding_login_completed', properties: { platform: editor.agent.platform } });
  show(at, { look: 'in', text: "Logged in! You're ready for the trial run." });
  void nameAccount(at, (account) => `Logged in as ${account}. You're ready for the trial run.`);
}

async function verify(): Promise<void> {
  const at = site();
  const answer = await answerTo(tarvo.confirmLogin(editor.agent.platform ?? 'twitter'));
  if (answer.ok) return succeed(at);
  const text = 'Still not logged in. Finish signing in on the open tab, then try again.';
  show(at, { look: 'unseen', text: answer.error || text });
}

const STATUS = {
  ready: ['info', ''],
  opening: ['globe', 'accent'],
  in: ['check', 'good'],
  known: ['check', 'good'],
  other: ['warn', 'waiting'],
  unseen: ['warn', 'waiting'],
} as const;

function body() {
  const { look, text, other } = login();
  const [sign, tone] = STATUS[look];
  return html`<p class="banner ${tone}" id="login-status" role="status"><span>${icon(sign)} <span id="login-status-text">${text}</span></span></p>
    ${isShown() ? browserFrame('login-browser-host') : reassurances()}
    <p class="login-buttons">
      ${
        look === 'in'
          ? nothing
          : workButton({
              id: 'btn-open-browser',
              label: `Open browser & log in to ${siteName()}`,
              waiting: 'Waiting for your login…',
              look: look === 'known' ? '' : 'primary',
              run: open,
            })
      }
      ${
        other
          ? html`<button id="btn-write-as" class="button" @click=${() => writeAs(other)}>Write as ${other.name}</button>`
          : nothing
      }
      ${
        look === 'unseen' || look === 'other'
          ? workButton({
              id: 'btn-confirm-login',
              label: "I'm logged in - verify",
              waiting: 'Checking...',
              run: verify,
            })
          : nothing
      }
    </p>`;
}

const reassurances = () => html`<ul class="reassurances">
  <li>${icon('globe')} The agent uses a real browser: no API tokens, no scraping.</li>
  <li>${icon('folder')} Your login is stored on this computer, in a private browser profile.</li>
  <li>${icon('hand')} Nothing is posted until you approve the trial in the next step.</li>
  <li>${icon('out')} Log out in that browser at any time, and the agent can do nothing more.</li>
</ul>`;
