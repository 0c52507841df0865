// The try as the user sees it: the agents' browser, and beside it a column that reads like the thread.

import { html, nothing } from 'lit-html';
import { icon, platformTile, storedLabel, workButton } from '../../kit/kit.ts';
import { skillOf } from '../answers.ts';
import { browserFrame } from '../browser-frame.ts';
import { editor } from '../editor.ts';
import { allSteps, goTo, isDone } from '../steps.ts';
import {
  type Attempt,
  approve,
  beginTrial,
  cancelEdit,
  choose,
  edit,
  findAnother,
  isLive,
  isTeaching,
  mayBeApproved,
  publish,
  regenerate,
  saveEdit,
  setTeaching,
  type,
} from './attempt.ts';
import { trialLog } from './log.ts';
import type { Found } from './subject.ts';
import { thinking } from './thinking.ts';
import './trial.css';

export function stage(attempt: Attempt) {
  const { kind, phase } = attempt;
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
  const { found } = subject ?? {};
  const isAt = isLive(attempt);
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

/** What is named by its number stands elsewhere on the other path. */
const OTHER_STEP = / in step [\d/]+/;

const retrying = (label: string) => html`<p class="joined-row">
  <button type="button" class="button" id="btn-search-again" @click=${findAnother}>${icon('refresh')} ${label}</button>
  <button type="button" class="button" id="btn-change-search" @click=${changeSearch}>Change what it looks for</button>
</p>`;

function changeSearch(): void {
  const steps = allSteps();
  const review = steps.findIndex(({ key }) => key === 'review') + 1;
  const first = steps.findIndex(({ asks }, index) => asks === 'targeting' && isDone(index + 1)) + 1;
  goTo(review || first || steps.findIndex(({ asks }) => asks === 'replies') + 1);
}

function finding({ kind, nudge, problem }: Attempt) {
  if (nudge) {
    return html`<section class="outcome" id="trial-nudge" role="status">
      <h2>${nudge.title}</h2>
      <p class="dim">${nudge.message}</p>
      ${retrying('Search again')}
    </section>`;
  }
  if (problem) {
    return html`<section class="outcome" role="alert">
      <p class="remark bad" id="trial-finding-text">${icon('warn')} ${problem.replace(OTHER_STEP, '')}</p>
      ${retrying('Try again')}
    </section>`;
  }
  return html`<p class="remark" role="status"><span class="spinner"></span><span id="trial-finding-text">${kind.searching}</span></p>
    ${kind.isLive ? nothing : thinking()}`;
}

const thread = (attempt: Attempt) => html`<div class="thread">
  ${attempt.subject?.found ? foundIn(attempt.subject.found, attempt.kind.site) : nothing} ${draftCard(attempt)}
</div>
${attempt.phase === 'review' ? teaching() : nothing}`;

function foundIn({ where, note, url, title, text, comment, reason }: Found, name: string) {
  const site = platformTile(skillOf(editor.agent));
  const isWeb = /^https?:\/\//.test(url ?? '');
  return html`<article class="said">
      ${site}
      <header>
        <b id="trial-found-author">${where}</b> <span class="faint">${note}</span>
        ${isWeb ? html`<button type="button" class="link" id="trial-found-link" @click=${() => tarvo.openUrl(url ?? '')}>View on ${name} ${icon('external')}</button>` : nothing}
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

function draftCard(attempt: Attempt) {
  const { kind, subject, written, isWriting, typed, phase } = attempt;
  const { title, hint, badge } = kind.draft;
  const below = subject?.found?.comment ? 'replying to the comment above' : 'replying to the post above';
  return html`<section class="card draft" id="trial-draft" aria-busy=${isWriting}>
    <header>
      <h2>${title} <span class="faint">${hint ?? below}</span></h2>
      ${kind.namesModel ? html`<span class="badge" id="trial-model">${storedLabel(editor.agent)}</span>` : nothing}
      <span class="badge">${badge}</span>
    </header>
    ${versions(attempt)}
    ${isWriting ? html`<div class="skeleton"><i></i><i></i></div>` : typed ? textBox(attempt) : textOf(attempt)}
    ${status(attempt)}
    ${phase === 'executing' ? nothing : buttons(attempt)}
  </section>
  ${
    phase === 'review' && written?.text && subject?.publish
      ? html`<p class="hint next-up">
          ${attempt.isApproved ? 'This opens the browser and publishes the text.' : html`Approving posts nothing yet. <b>${kind.publishing?.button.replace(' →', '')}</b> comes next.`}
        </p>`
      : nothing
  }`;
}

function versions({ written, selected, isApproved }: Attempt) {
  const options = written?.options ?? [];
  if (options.length < 2 || isApproved) return nothing;
  return html`<p class="versions" role="group" aria-label="Versions">
    ${options.map(
      (
        _,
        index,
      ) => html`<button type="button" class="chip" aria-pressed=${index === selected} @click=${() => choose(index)}>
        Option ${index + 1}
      </button>`,
    )}
  </p>`;
}

function textOf({ written, problem }: Attempt) {
  if (!written) return nothing;
  if (!written.text) {
    return html`<div class="declined">
      <p><b>Skipped this post</b></p>
      <p>${written.reason || 'The AI did not find anything worth adding here.'}</p>
      <p class="faint">Pick a different post, or regenerate to try again.</p>
    </div>`;
  }
  return html`${written.title ? html`<h3>${written.title}</h3>` : nothing}
    <p class="text" id="trial-draft-text">${written.text}</p>
    ${problem ? nothing : (written.remarks ?? []).map((remark) => html`<p class="hint">${remark}</p>`)}`;
}

function textBox({ typed, written }: Attempt) {
  return html`<div class="editing">
    ${
      written?.title === undefined
        ? nothing
        : html`<input class="input" maxlength="300" aria-label="Title" .value=${typed?.title ?? ''} @input=${({ target }: InputEvent) => type({ title: (target as HTMLInputElement).value })} />`
    }
    <textarea class="input" id="trial-edit" rows="6" autofocus aria-label="Text" .value=${typed?.text ?? ''} @input=${({ target }: InputEvent) => type({ text: (target as HTMLTextAreaElement).value })}></textarea>
  </div>`;
}

function status({ kind, phase, written, typed, isWriting, isApproved, problem, result, subject }: Attempt) {
  const { length } = typed?.text ?? written?.text ?? '';
  const size = length > 0 ? `${length}${kind.limit ? ` / ${kind.limit}` : ''} chars` : '';
  const line = (tone: string, text: string) =>
    html`<p class="state" role="status"><i class="dot ${tone}"></i> <span id="trial-status">${text}</span> <span class="faint">${size}</span></p>`;
  if (phase === 'executing') {
    const { where = '' } = subject?.found ?? {};
    if (!result) return line('accent live', kind.publishing?.doing(where) ?? '');
    if (result.ok) return line('good', `${kind.publishing?.done(where)} ✓`);
    return line('bad', `${kind.publishing?.failed}: ${result.error ?? ''}`);
  }
  if (isWriting) return line('accent live', 'Generating...');
  if (problem) return line('bad', problem);
  if (!written?.text) return line('', 'Skipped');
  return line('good', isApproved ? 'Ready to publish' : 'Ready for review');
}

function buttons(attempt: Attempt) {
  const { kind, subject, written, typed, isWriting, isApproved } = attempt;
  if (isWriting) return nothing;
  if (isApproved) {
    return html`<footer class="decide">
      <span class="remark good">${icon('check')} Approved</span>
      <button type="button" class="button primary" id="btn-execute-trial" @click=${publish}>${kind.publishing?.button}</button>
    </footer>`;
  }
  if (typed) {
    return html`<footer class="decide">
      <button type="button" class="button quiet" @click=${cancelEdit}>Cancel</button>
      ${workButton({ label: 'Save', id: 'btn-save-edit', run: saveEdit })}
      ${approval(attempt)}
    </footer>`;
  }
  return html`<footer class="decide">
    ${
      subject?.found?.id
        ? html`<button type="button" class="button quiet" id="btn-find-another" @click=${findAnother}>${icon('refresh')} ${subject.keep ? 'Find different prospect' : 'Find different post'}</button>`
        : nothing
    }
    <button type="button" class="button quiet" id="btn-regen" @click=${regenerate}>Regenerate</button>
    ${
      written?.text
        ? html`<button type="button" class="button quiet" id="btn-edit" @click=${edit}>Edit</button> ${approval(attempt)}`
        : nothing
    }
  </footer>`;
}

const approval = (attempt: Attempt) =>
  workButton({
    ...{ id: 'btn-approve', look: 'primary', disabled: !mayBeApproved(attempt), run: approve },
    label: html`${attempt.subject?.publish ? 'Approve' : 'Looks good'} ${icon('check')}`,
  });

const teaching = () => html`<label class="toggle">
  <input type="checkbox" role="switch" id="trial-teach" .checked=${isTeaching()} @change=${({ target }: Event) => setTeaching((target as HTMLInputElement).checked)} />
  Learn my voice from the edits I make here
</label>`;

const POST_WAITS =
  'Nothing is published yet. Your draft is waiting in the Actions tab, where you choose Post now or schedule it.';
const MESSAGE_WAITS = 'New drafts land in the Actions tab for review. You always choose when to send.';

/** Above the schedule: what became of the try. */
export function outcome({ kind, subject, written, result, isSkipped, isApproved }: Attempt) {
  const { where = '' } = subject?.found ?? {};
  if (isSkipped || !written) return nothing;
  if (result && !result.ok) {
    return html`<p class="banner bad" role="alert">
      <span id="trial-failed">${kind.publishing?.failed}: ${result.error}</span>
      <button type="button" class="button small" id="btn-try-again" @click=${beginTrial}>Try another post</button>
    </p>`;
  }
  if (!isApproved) return nothing;
  const isMessage = kind.draft.badge === 'Direct Message';
  return html`<section class="card tried" id="trial-done">
    <h2>${icon('check')} ${kind.publishing?.done(where) ?? `Drafted a ${isMessage ? 'DM' : 'post'} for ${where}`}</h2>
    <p class="text">${written.title || written.text}</p>
    ${kind.publishing ? nothing : html`<p class="hint">${isMessage ? MESSAGE_WAITS : POST_WAITS}</p>`}
  </section>`;
}
