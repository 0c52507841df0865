// The layout of the trial: the agents' browser, and next to it a column with the thread.

import { html, nothing } from 'lit-html';
import { platformFacts } from '../../../shared/shared.ts';
import { icon, openOutside, platformTile } from '../../kit/kit.ts';
import { questionsOf, skillOf } from '../answers.ts';
import { browserFrame } from '../browser-frame.ts';
import { editor } from '../editor.ts';
import { logInAgain } from '../login.ts';
import { allSteps, goTo, isDone, type Step } from '../steps.ts';
import { type Attempt, beginTrial, findAnother, isLive, isTeaching, setTeaching } from './attempt.ts';
import { draftCard } from './draft-card.ts';
import { trialLog } from './log.ts';
import type { Found, Kind, Mend } from './subject.ts';
import { thinking } from './thinking.ts';
import './trial.css';

/**
 * Turns one attempt into templates for two moments: `stage` while the trial is visible, and
 * `outcome` above the schedule afterwards. In the phase 'finding' the column shows the progress of
 * the search, a nudge or a problem; in other phases it shows what was found, if anything, and the
 * draft card. No state is kept here: the templates are derived from the attempt and the editor,
 * and clicks are passed on to the modules for attempts, steps and login, so a change becomes
 * visible with the next draw.
 */
export function stage(attempt: Attempt) {
  const { kind, phase } = attempt;
  // A kind that only calls the model has no window until its text is being published. Until then
  // the column stands `alone`.
  const hasWindow = kind.isLive || phase === 'executing';
  return html`<div class="trial ${hasWindow ? '' : 'alone'}" data-phase=${phase}>
    ${hasWindow ? browserWindow(attempt) : nothing}
    <div class="beside">
      ${phase === 'finding' ? finding(attempt) : thread(attempt)}
      ${trialLog(phase === 'finding' && !attempt.nudge && !attempt.problem)}
    </div>
  </div>`;
}

const RESTS = 'Another agent was using the browser that can be shown. Yours had one of its own.';

function browserWindow(attempt: Attempt) {
  const { kind, phase, subject } = attempt;
  // There is no subject while the search is still running, so `found` may be undefined in
  // everything below.
  const { found } = subject ?? {};
  const isAt = isLive(attempt);
  // The header uses this text only when there is no headline, and so no place to name. That is why
  // `doing` gets an empty one.
  const doing = phase === 'executing' ? kind.publishing?.doing('') : kind.searching;
  const address = found?.url?.replace(/^https?:\/\/(www\.)?/, '').replace(/\/$/, '');
  return html`<section class="window ${isAt ? 'live' : ''}" aria-label="The agent's browser">
    <header>
      <b>${found?.headline ?? (isAt ? doing : 'Nothing found yet')}</b>
      <span class="faint">${address}</span>
    </header>
    ${
      isAt
        ? browserFrame('trial-browser-host', { text: 'The browser shows here when no other agent uses it.' })
        : html`${browserFrame('trial-browser-rest', { rests: true, text: found && RESTS })}`
    }
  </section>`;
}

/**
 * `isLive` is renamed because the imported function of that name takes an attempt, while this is
 * the fixed property of the kind.
 */
const retrying = (label: string, { isLive: hasLooked }: Kind) => html`<p class="joined-row">
  <button type="button" class="button" id="btn-search-again" @click=${findAnother}>${icon('refresh')} ${label}</button>
  ${hasLooked ? html`<button type="button" class="button" id="btn-change-search" @click=${changeSearch}>Change what it looks for</button>` : nothing}
</p>`;

/**
 * Positions count from 1, so a failed `findIndex` gives -1 + 1 = 0, which is falsy and lets `||`
 * try the next choice. The order is the review step, then the first finished step about targeting,
 * then the one about replies.
 */
function changeSearch(): void {
  const steps = allSteps();
  const review = steps.findIndex(({ key }) => key === 'review') + 1;
  const first = steps.findIndex(({ asks }, index) => asks === 'targeting' && isDone(index + 1)) + 1;
  goTo(review || first || steps.findIndex(({ asks }) => asks === 'replies') + 1);
}

/**
 * Takes the place of the retry button, since another attempt would fail in the same way until this
 * is changed.
 */
const mending = (mend: Mend) =>
  mend === 'login'
    ? html`<button type="button" class="button" id="btn-log-in-again" @click=${logInAgain}>Log in</button>`
    : html`<button type="button" class="button" id="btn-change-account" @click=${changeAccount}>Change the agent's account</button>`;

/** Opens the step with the name of the account. */
function changeAccount(): void {
  const { setting } = platformFacts(skillOf(editor.agent))?.account ?? {};
  // Whichever matching step comes first in the list wins, be it the review or the one that asks
  // for the account.
  const holds = ({ key, asks }: Step) =>
    key === 'review' || (asks && questionsOf(editor.agent, asks).some(({ name }) => name === setting));
  goTo(allSteps().findIndex(holds) + 1);
}

function finding({ kind, nudge, problem, mend }: Attempt) {
  // A nudge takes precedence over a problem. It is announced as a status, while a problem
  // interrupts as an alert.
  if (nudge) {
    return html`<section class="outcome" id="trial-nudge" role="status">
      <h2>${nudge.title}</h2>
      <p class="dim">${nudge.message}</p>
      ${retrying('Search again', kind)}
    </section>`;
  }
  if (problem) {
    return html`<section class="outcome" role="alert">
      <p class="remark bad" id="trial-finding-text">${icon('warn')} ${problem}</p>
      ${mend ? mending(mend) : retrying('Try again', kind)}
    </section>`;
  }
  return html`<p class="remark" role="status"><span class="spinner"></span><span id="trial-finding-text">${kind.searching}</span></p>
    ${kind.isLive ? nothing : thinking()}`;
}

const thread = (attempt: Attempt) => html`<div class="thread">
  ${attempt.subject?.found ? foundIn(attempt.subject.found, attempt.kind.site) : nothing} ${draftCard(attempt)}
</div>
${attempt.phase === 'review' ? teaching() : nothing}`;

/**
 * With a comment, the post is merely context: it is dimmed, and the reason moves below the comment
 * so that it appears once.
 */
function foundIn({ where, note, url, title, text, comment, reason }: Found, name: string) {
  const site = platformTile(skillOf(editor.agent));
  // A missing url or another scheme gets no button, so `openOutside` receives web addresses only.
  const isWeb = /^https?:\/\//.test(url ?? '');
  // The prefix is removed before the initial is taken: `u/maker` gives M, where otherwise all such
  // authors would show U.
  return html`<article class="said">
      ${site}
      <header>
        <b id="trial-found-author">${where}</b> <span class="faint">${note}</span>
        ${isWeb ? html`<button type="button" class="link" id="trial-found-link" @click=${() => openOutside(url ?? '')}>View on ${name} ${icon('external')}</button>` : nothing}
      </header>
      ${title ? html`<h3>${title}</h3>` : nothing}
      <p class="words ${comment ? 'dim' : ''}" id="trial-found-text">${text}</p>
      ${!comment && reason ? html`<p class="hint">${reason}</p>` : nothing}
    </article>
    ${
      comment
        ? html`<article class="said" id="rd-target-comment-text">
            <i class="initial">${comment.author.replace(/^u\//, '').charAt(0).toUpperCase()}</i>
            <header><b>${comment.author}</b> <span class="faint">Replying to this comment</span></header>
            <p class="words">${comment.text}</p>
            ${reason ? html`<p class="hint">${reason}</p>` : nothing}
          </article>`
        : nothing
    }`;
}

/**
 * `.checked` sets the property. The attribute is just the default and would no longer move the
 * switch once the user has clicked it.
 */
const teaching = () => html`<label class="toggle">
  <input type="checkbox" role="switch" id="trial-teach" .checked=${isTeaching()} @change=${({ target }: Event) => setTeaching((target as HTMLInputElement).checked)} />
  Learn my voice from the edits I make here
</label>`;

const POST_WAITS =
  'Nothing is published yet. Your draft is waiting in the Actions tab, where you choose Post now or schedule it.';
const MESSAGE_WAITS = 'New drafts land in the Actions tab for review. You always choose when to send.';

/** Shown above the schedule: the result of the trial. */
export function outcome({ kind, subject, written, result, isSkipped, isApproved, mend }: Attempt) {
  const { where = '' } = subject?.found ?? {};
  // This comes before the check for failure, so a skipped trial shows no banner either.
  if (isSkipped || !written) return nothing;
  if (result && !result.ok) {
    return html`<p class="banner bad" role="alert">
      <span id="trial-failed">${kind.publishing?.failed}: ${result.error}</span>
      ${mend ? mending(mend) : html`<button type="button" class="button small" id="btn-try-again" @click=${beginTrial}>Try another post</button>`}
    </p>`;
  }
  // A trial that ended without approval leaves just the schedule.
  if (!isApproved) return nothing;
  const isMessage = kind.writes === 'dm';
  return html`<section class="card tried" id="trial-done">
    <h2>${icon('check')} ${kind.publishing?.done(where) ?? `Drafted a ${isMessage ? 'DM' : 'post'} for ${where}`}</h2>
    <p class="text">${written.title || written.text}</p>
    ${kind.publishing ? nothing : html`<p class="hint">${isMessage ? MESSAGE_WAITS : POST_WAITS}</p>`}
  </section>`;
}
