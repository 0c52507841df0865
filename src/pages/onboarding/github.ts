// The repository about which an agent writes: its folder or address, and a check whether it can be read.

import { html, nothing } from 'lit-html';
import { answerTo } from '../../shared/shared.ts';
import { icon, keyField, openOutside, workButton } from '../kit/kit.ts';
import { answer, editor } from './editor.ts';
import type { OwnControl } from './questions.ts';

const NEW_TOKEN = 'https://github.com/settings/tokens/new?scopes=repo&description=Tarvo%20AI';

/**
 * The last check. `about` is the serialized repository that was checked, which tells whether the
 * result still fits the current fields.
 */
let result: { ok: boolean; text: string; about: string } | undefined;
/**
 * Becomes false with the first change to the token field and stays so while the page is open.
 */
let isStored = true;
let draw = () => {};

export function startGithub(redraw: () => void): void {
  draw = redraw;
}

/**
 * Missing settings become fixed defaults, so an unset field and an empty one serialize to the same
 * text. verification() relies on this, and on the constant order of the keys, when it compares.
 */
const repository = () => {
  const { githubSource, githubRepoPath = '', githubRepoUrl = '', githubToken = '' } = editor.agent;
  const source = githubSource || 'local';
  return { source, repoPath: githubRepoPath, repoUrl: githubRepoUrl, token: githubToken };
};

export const folderControl: OwnControl = ({ name, question: { id } }) => {
  const browse = async () => {
    const chosen = await tarvo.githubBrowseRepo();
    // If no folder comes back, the path that was there before stays.
    if (chosen.ok && chosen.path) answer(name, chosen.path);
  };
  return html`<div class="joined-row">
    <input
      class="input"
      id=${id}
      spellcheck="false"
      .value=${editor.agent.githubRepoPath ?? ''}
      @input=${({ target }: InputEvent) => answer(name, (target as HTMLInputElement).value.trim())}
    />
      ${workButton({ id: 'btn-github-browse', label: 'Browse', run: browse })}
    </div>
    ${verification()}`;
};

/**
 * The key is presented as stored only if it is not empty and the user has not changed it on this
 * page. A token that was just typed is therefore not treated as one from an earlier set-up.
 */
export const tokenControl: OwnControl = ({ name, question: { label = '', placeholder = '', secret } }) => {
  const key = editor.agent.githubToken ?? '';
  return html`${keyField({
    label,
    placeholder,
    key,
    isSecret: secret,
    isStored: isStored && key !== '' && !editor.touched.has(name),
    change(token) {
      isStored = false;
      answer(name, token);
    },
  })}
    <p class="hint">
      Needs <code>repo</code> scope (classic) or <code>Contents: read</code> (fine-grained).
      <button type="button" class="link" id="btn-github-token" @click=${() => openOutside(NEW_TOKEN)}>Create a token →</button>
    </p>
    ${verification()}`;
};

async function verify(): Promise<void> {
  // Taken once, before the wait. If the user edits a field while the check runs, the result is
  // still filed under the values that were really sent, and stays hidden.
  const sent = repository();
  const found = await answerTo(tarvo.githubVerifyRepo(sent));
  // A count of 12 gives "Valid repo — 12 commits"; a count that is zero or absent gives just
  // "Connected".
  const text = found.ok
    ? found.count
      ? `Valid repo — ${found.count} commits`
      : 'Connected'
    : (found.error ?? 'This repository cannot be read.');
  result = { ok: found.ok, text, about: JSON.stringify(sent) };
  draw();
  // Moves the focus to the token field, if it is on the page, when the failure has a code other
  // than this one. A failure without a code leaves the focus alone.
  if (!found.ok && found.code && found.code !== 'not_found_with_token') {
    document.querySelector<HTMLElement>('[data-setting="githubToken"] input')?.focus();
  }
}

/** Shown below the last question about the repository. */
function verification() {
  // A result for another repository is not shown.
  const shown = result?.about === JSON.stringify(repository()) ? result : undefined;
  // Since the comparison is made at each drawing, an edit hides the result, and restoring the
  // checked values brings it back without a new check.
  return html`<div class="verify">
    ${workButton({ id: 'btn-github-verify', label: 'Verify repo', waiting: 'Verifying…', look: 'small', run: verify })}
    <span id="github-verify-status" role="status">${
      shown
        ? html`<span class="remark ${shown.ok ? 'good' : 'bad'}">${icon(shown.ok ? 'check' : 'close')} ${shown.text}</span>`
        : nothing
    }</span>
  </div>`;
}
