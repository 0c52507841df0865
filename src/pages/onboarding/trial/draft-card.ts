// The card with the agent's text and its buttons. Only approved texts are published.

import { html, nothing } from 'lit-html';
import {
  AI_PROVIDERS,
  chosenModel,
  effectiveLength,
  providerOf,
  textLimitOf,
} from '../../../shared/shared.ts';
import { icon, workButton } from '../../kit/kit.ts';
import { editor } from '../editor.ts';
import {
  type Attempt,
  approve,
  cancelEdit,
  choose,
  edit,
  findAnother,
  isTooLong,
  mayBeApproved,
  publish,
  regenerate,
  saveEdit,
  shownText,
  takeBackApproval,
  type,
  writer,
} from './attempt.ts';

/**
 * Draws the card from the attempt alone. The middle part is tested in order: a skeleton while a
 * text is being written, the text box once `typed` is set, otherwise the finished text. In the
 * 'executing' phase the footer is left out, so this card offers neither a second publish nor an
 * edit while the first one runs.
 */
export function draftCard(attempt: Attempt) {
  const { kind, subject, written, isWriting, typed, phase } = attempt;
  const { title, hint, badge } = kind.draft;
  // Used when the kind brings no hint of its own. With a found comment, as for a Reddit reply to a
  // commenter, it reads "replying to the comment above"; otherwise the answer goes to the post
  // itself.
  const below = subject?.found?.comment ? 'replying to the comment above' : 'replying to the post above';
  // The line below the card needs the review phase, a text that is not empty and a subject with
  // `publish`. Subjects that have `keep` instead, such as the DM drafts, get no promise of a
  // publishing step. Cutting ' →' turns the button label 'Post on X →' into 'Post on X' within the
  // sentence.
  return html`<section class="card draft" id="trial-draft" tabindex="-1" aria-busy=${isWriting}>
    <header>
      <h2>${title} <span class="faint">${hint ?? below}</span></h2>
      ${kind.namesModel ? html`<span class="badge" id="trial-model">${modelName()}</span>` : nothing}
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
          ${attempt.isApproved ? `${kind.publishing?.hint}.` : html`Approving posts nothing yet. <b>${kind.publishing?.button.replace(' →', '')}</b> comes next.`}
        </p>`
      : nothing
  }`;
}

function modelName(): string {
  const { agent } = editor;
  const provider = providerOf(agent.aiProvider);
  const { name, usualModel } = AI_PROVIDERS[provider];
  // `||` rather than `??`, so an empty name falls through as well: first the chosen model, then
  // the label of the usual model, then the name of the provider.
  return chosenModel(provider, agent).name || usualModel.shown || name;
}

function versions({ written, selected, isApproved }: Attempt) {
  const options = written?.options ?? [];
  // A single version leaves nothing to choose. After approval the chips go away, so the approved
  // text cannot be swapped for another from here. `choose` gets the index from 0, while the label
  // counts from 1: index 0 is "Option 1".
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
  // An empty text is an answer too: the AI declined. Writers that pass on a `reason` have it shown
  // here; those that return the text alone, such as the one for Reddit replies, get the general
  // sentence.
  if (!written.text) {
    return html`<div class="declined">
      <p><b>Skipped this post</b></p>
      <p>${written.reason || 'The AI did not find anything worth adding here.'}</p>
      <p class="faint">Pick a different post, or regenerate to try again.</p>
    </div>`;
  }
  // The remarks make way for a problem, which status() reports right below.
  return html`${written.title ? html`<h3>${written.title}</h3>` : nothing}
    <p class="text" id="trial-draft-text">${written.text}</p>
    ${problem ? nothing : (written.remarks ?? []).map((remark) => html`<p class="hint">${remark}</p>`)}`;
}

/**
 * The title box depends on `undefined`, not on emptiness: a post whose title is '' still gets one,
 * while a reply without a title field does not. `.value` sets the property of the element, because
 * the attribute would no longer change what is shown once the user has typed. Each box hands
 * `type` its own field alone.
 */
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

/**
 * The order of the tests is the order of importance: publishing, writing, a problem, a skipped
 * post, a text that is too long, and then the two good states. Moving one changes which message
 * wins when several apply.
 */
function status(attempt: Attempt) {
  const { kind, phase, written, isWriting, isApproved, problem, result, subject } = attempt;
  const length = effectiveLength(shownText(attempt), writer());
  // A number in `kind.limit` is shown as it is until isTooLong() reports the text; from then on
  // the limit of the site is shown. A length of 180 with a limit of 200 reads "180 / 200 chars",
  // and without a limit "180 chars". A length of 0 shows no size.
  const limit = kind.limit === 'site' || isTooLong(attempt) ? textLimitOf(writer()) : kind.limit;
  const size = length > 0 ? `${length}${limit ? ` / ${limit}` : ''} chars` : '';
  const line = (tone: string, text: string) =>
    html`<p class="state" role="status"><i class="dot ${tone}"></i> <span id="trial-status">${text}</span> <span class="faint">${size}</span></p>`;
  if (phase === 'executing') {
    // Written posts have no `found`, so the name is empty there; their titles ignore it.
    const { where = '' } = subject?.found ?? {};
    // In this phase a missing result means that publishing is still under way.
    if (!result) return line('accent live', kind.publishing?.doing(where) ?? '');
    if (result.ok) return line('good', `${kind.publishing?.done(where)} ✓`);
    return line('bad', `${kind.publishing?.failed}: ${result.error ?? ''}`);
  }
  if (isWriting) return line('accent live', 'Generating...');
  if (problem) return line('bad', problem);
  // Comes after the writing and problem tests, so an empty text counts as skipped once neither of
  // those applies.
  if (!written?.text) return line('', 'Skipped');
  if (isTooLong(attempt)) return line('bad', `Too long for ${kind.site}. Shorten it first.`);
  return line('good', isApproved ? 'Ready to publish' : 'Ready for review');
}

/**
 * Shows one footer at a time, or none while writing. `isApproved` is tested before `typed`, which
 * editAgain() has to respect.
 */
function buttons(attempt: Attempt) {
  const { kind, subject, written, typed, isWriting, isApproved } = attempt;
  if (isWriting) return nothing;
  if (isApproved) {
    // The button that publishes is not where "Approve" was, since some people click twice.
    return html`<footer class="decide approved">
      <button type="button" class="button primary" id="btn-execute-trial" @click=${publish}>${kind.publishing?.button}</button>
      <button type="button" class="button quiet" id="btn-edit" @click=${editAgain}>Edit</button>
      <button type="button" class="button quiet" id="btn-unapprove" @click=${takeBackApproval}>Undo</button>
      <span class="remark good">${icon('check')} Approved</span>
    </footer>`;
  }
  // The text can be approved straight from the text box, without saving it first.
  if (typed) {
    return html`<footer class="decide">
      <button type="button" class="button quiet" @click=${cancelEdit}>Cancel</button>
      ${workButton({ label: 'Save', id: 'btn-save-edit', run: saveEdit })}
      ${approval(attempt)}
    </footer>`;
  }
  // Looking for another needs the id of what was found. The Reddit post draft has none, so it
  // offers "Regenerate" without this button. Among subjects with an id, `keep` marks the DM
  // prospects, hence the two labels.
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

/**
 * The approval has to go as well: buttons() looks at `isApproved` first, so one that still stood
 * would put the publish button below an open text box.
 */
function editAgain(): void {
  takeBackApproval();
  edit();
}

/**
 * Shared by the editing footer and the plain one, which are not shown together, so the id stays
 * unique. Where nothing will be published from here, the label is "Looks good" instead of
 * "Approve".
 */
const approval = (attempt: Attempt) =>
  workButton({
    id: 'btn-approve',
    look: 'primary',
    disabled: !mayBeApproved(attempt),
    run: approve,
    label: html`${attempt.subject?.publish ? 'Approve' : 'Looks good'} ${icon('check')}`,
  });
