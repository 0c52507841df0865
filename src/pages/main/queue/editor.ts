// The editor for all items in the queue: the text, and next to it the information that the agent used.

import { html, nothing } from 'lit-html';
import { COMMAND_KEY, isCommand, type Overlay, openModal, showSimpleToast } from '../../kit/kit.ts';
import { primeLearningMode, teachesByDefault, teachToggle } from '../learnings/learnings.ts';
import { keepOpenText } from '../open-text.ts';
import { charCounter } from '../text-editor.ts';
import './editor.css';

export interface DraftEditor {
  /** The agent that wrote the text. Its learning mode decides whether it may learn from the edit. */
  agentId: string;
  /** The text is not published while the editor is open. */
  textId: string;
  title: string;
  subtitle: string;
  /** The label of the text field. */
  label: string;
  text: string;
  /** What the draft is based on. */
  context: unknown;
  /** Most characters; undefined for no limit. */
  limit: number | undefined;
  /** How the site counts characters. Default: the plain length. */
  lengthOf?(text: string): number;
  /** A remark for a text that is already being sent. */
  note?(): string;
  /** Why the text cannot be saved, as a message; empty when it can. */
  errorOf?(text: string): string;
  /** `teach` is undefined if the user was not asked. If this throws, the editor stays open. */
  save(text: string, teach: boolean | undefined): Promise<void>;
}

export async function openDraftEditor(editor: DraftEditor): Promise<void> {
  const {
    agentId,
    textId,
    title,
    subtitle,
    label,
    context,
    limit,
    lengthOf = plainLength,
    note,
    errorOf,
  } = editor;
  const letGo = keepOpenText(agentId, textId);
  await primeLearningMode(agentId);
  let { text } = editor;
  let teach = teachesByDefault(agentId);
  let isSaving = false;

  const problem = () => {
    const length = lengthOf(text);
    if (limit !== undefined && length > limit) return `Trim ${length - limit} characters to save.`;
    return errorOf?.(text) || '';
  };
  const maySave = () => !isSaving && text.trim() !== '' && !problem();

  async function save(): Promise<void> {
    if (!maySave()) return;
    isSaving = true;
    modal.draw();
    try {
      await editor.save(text.trim(), teach);
      modal.close();
    } catch (error) {
      showSimpleToast((error as Error).message || 'Could not save this draft.');
      isSaving = false;
      modal.draw();
    }
  }

  const modal: Overlay = openModal({
    id: 'draft-edit-modal',
    title,
    subtitle,
    size: 'beside',
    guarded: true,
    onClose: letGo,
    body: () => html`<div class="draft-editor">
      <section aria-labelledby="decision-context">
        <h3 id="decision-context">Decision context <small>What the agent used to prepare this draft</small></h3>
        ${context}
      </section>
      ${textField()}
    </div>`,
    actions: () => html`
      <span class="aside">${teachToggle(teach, (now) => (teach = now))}</span>
      <button class="button" @click=${() => modal.askToClose()}>Cancel</button>
      <button class="button primary" ?disabled=${!maySave()} aria-busy=${isSaving} @click=${save}>${
        isSaving
          ? 'Saving…'
          : html`Save changes<kbd aria-hidden="true">${COMMAND_KEY}</kbd><kbd aria-hidden="true">↵</kbd>`
      }</button>`,
  });
  modal.element.addEventListener('keydown', (event) => {
    if (event.key !== 'Enter' || !isCommand(event)) return;
    event.preventDefault();
    if (!event.repeat) save();
  });
  const field = modal.element.querySelector('textarea');
  field?.setSelectionRange(text.length, text.length);

  function textField() {
    const length = lengthOf(text);
    const message = problem();
    return html`<div class="field">
      <label for="draft-text">${label}${charCounter(length, limit)}</label>
      <textarea
        id="draft-text"
        class="input"
        spellcheck="true"
        autofocus
        ?readonly=${isSaving}
        aria-invalid=${message !== ''}
        aria-describedby="draft-problem"
        .value=${text}
        @input=${(event: Event) => {
          text = (event.target as HTMLTextAreaElement).value;
          modal.draw();
        }}
      ></textarea>
      <small id="draft-problem" class="error" role="status">${message || nothing}</small>
      <small>${note?.() ?? nothing}</small>
    </div>`;
  }
}

const plainLength = (text: string) => text.length;
