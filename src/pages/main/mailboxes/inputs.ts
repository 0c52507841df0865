// The controls of the form, bound to its values.

import { type CheckField, checkField, type Form, type TextField, textField } from '../../kit/kit.ts';
import type { Editor } from './editor.ts';
import type { MailboxForm } from './form.ts';

/**
 * Not the `formOf` of form.ts: this one wraps an editor for the kit's fields. It is built anew for
 * each field, so a draw uses the editor's current `form`.
 */
const formOf = ({ form, change }: Editor): Form<MailboxForm> => ({ name: 'mailbox', values: form, change });

export function input(editor: Editor, field: TextField<MailboxForm>) {
  return textField(formOf(editor), field);
}

export function toggle(editor: Editor, field: CheckField<MailboxForm>) {
  return checkField(formOf(editor), field);
}
