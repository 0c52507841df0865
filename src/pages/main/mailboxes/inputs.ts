// The controls of the form, each bound to its value there.

import { html, nothing } from 'lit-html';
import type { Editor } from './editor.ts';
import type { MailboxForm } from './form.ts';

type Names<T> = {
  [Name in keyof MailboxForm]: MailboxForm[Name] extends T ? Name : never;
}[keyof MailboxForm];

interface Field {
  label: string;
  name: Exclude<Names<string>, 'provider'>;
  placeholder?: string;
  hint?: unknown;
  type?: 'email' | 'password' | 'number' | 'text';
  range?: [number, number];
  /** So many lines. */
  rows?: number;
  longest?: number;
  readonly?: boolean;
}

export function input({ form, change }: Editor, field: Field) {
  const {
    label,
    name,
    placeholder = '',
    hint,
    type = 'text',
    range,
    rows,
    longest,
    readonly = false,
  } = field;
  const id = `mailbox-${name}`;
  const typed = (event: Event) => change({ [name]: (event.target as HTMLInputElement).value });
  return html`<div class="field ${name}">
    <label for=${id}>${label}</label>
    ${
      rows
        ? html`<textarea id=${id} class="input" rows=${rows} placeholder=${placeholder} .value=${form[name]} @input=${typed}></textarea>`
        : html`<input
            id=${id}
            class="input"
            type=${type}
            min=${range?.[0] ?? nothing}
            max=${range?.[1] ?? nothing}
            maxlength=${longest ?? nothing}
            placeholder=${placeholder}
            spellcheck="false"
            autocomplete=${type === 'password' ? 'new-password' : 'off'}
            ?readonly=${readonly}
            .value=${form[name]}
            @input=${typed}
          />`
    }
    ${hint ? html`<small>${hint}</small>` : nothing}
  </div>`;
}

export function toggle(
  { form, change }: Editor,
  { label, name, hint }: { label: string; name: Names<boolean>; hint?: string },
) {
  const changed = (event: Event) => change({ [name]: (event.target as HTMLInputElement).checked });
  return html`<label class="toggle"><input
      type="checkbox"
      role="switch"
      .checked=${form[name]}
      @change=${changed}
    /><span>${label}${hint ? html`<small>${hint}</small>` : nothing}</span></label>`;
}
