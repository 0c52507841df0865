// The sign-in page. The user signs in in their own browser. Afterwards the main process replaces this page by
// the main page.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../shared/shared.ts';
import { appLogo, region, startPage } from '../kit/kit.ts';
import { googleMark } from './google-mark.ts';
import './signin.css';

const FAILURES = new Map([
  ['oauth_failed', 'Google sign-in failed. Please try again.'],
  [
    'no_browser',
    'Your browser could not be opened. Choose a default browser for this computer, then try again.',
  ],
]);

let waiting = false;
let error = '';

const card = region(
  () => html`<main class="card sign-in">
    <p class="word-mark">${appLogo(40)}Tarvo AI</p>
    <h1>Welcome to Tarvo AI.</h1>
    <p class="dim">We're glad you're here.<br />Let's find your next 100 users.</p>
    <button class="button google" id="btn-google-signin" ?disabled=${waiting} @click=${signIn}>
      ${googleMark}Sign in with Google
    </button>
    ${
      waiting
        ? html`<div id="waiting-msg" role="status">
            <span class="spinner"></span>
            <p>Waiting for Google sign-in in your browser…</p>
            <button class="link" id="btn-cancel-signin" @click=${() => end('')}>Cancel</button>
          </div>`
        : nothing
    }
    <p id="error-msg" role="alert">${error}</p>
    <p class="note">Your browser will open for sign-in.<br />Return here once complete.</p>
  </main>`,
);

document.title = 'Tarvo AI — Sign In';
tarvo.onAuthError(fail);
startPage(card());

async function signIn(): Promise<void> {
  waiting = true;
  error = '';
  card.draw();
  const answer = await answerTo(tarvo.googleSignIn());
  if (!answer.ok) fail(answer.reason ?? 'start');
}

function fail(reason: string): void {
  end(FAILURES.get(reason) ?? 'Sign-in error. Please try again.');
}

/**
 * Returns to the start. Users can also stop waiting themselves, since they may never return from the browser.
 */
function end(message: string): void {
  waiting = false;
  error = message;
  card.draw();
}
