// The form for a mailbox: its values, and the tests before it is saved.

import { answerTo, type ListedEmailAccount } from '../../../shared/shared.ts';
import { confirmDialog, confirmDiscard, showSimpleToast } from '../../kit/kit.ts';
import { mailboxStored, mailboxWith, readMailboxes } from './accounts.ts';
import { accountOf, formOf, type MailboxForm, problemOf } from './form.ts';
import { PROVIDER_PRESETS, type Provider, secureAfter } from './providers.ts';
import { removeMailbox } from './removing.ts';

export type Work = 'testing' | 'testing-inbox' | 'connecting' | 'checking' | 'saving' | 'removing';

export interface Result {
  text: string;
  tone: 'good' | 'bad' | '';
}

export type Editor = ReturnType<typeof createEditor>;

interface EditorOptions {
  /** Absent for a new mailbox. */
  account?: ListedEmailAccount;
  isGoogle?: boolean;
  draw(): void;
  /** Returns to the list after everything was saved. */
  done(): void;
  /** Opens the form again with the stored values. */
  reopen(id: string): void;
  /** True when the form was closed, so that late answers are ignored. */
  isGone(): boolean;
}

const NOTHING: Result = { text: '', tone: '' };
const bad = (text: string): Result => ({ text, tone: 'bad' });

export function createEditor(options: EditorOptions) {
  const { account, draw, done, reopen, isGone } = options;
  const id = account?.id;
  const editor = {
    id,
    form: formOf(account),
    isGoogle: options.isGoogle ?? account?.auth_type === 'google',
    connectionId: undefined as string | undefined,
    isTested: false,
    isTouched: false,
    /** Whether servers, ports and folders are visible. Most users never need them. */
    showsServers: false,
    work: undefined as Work | undefined,
    result: NOTHING,
    inboxResult: NOTHING,
    folders: [] as string[],
    /** The stored mailbox. The state of its inbox changes by itself. */
    stored: () => mailboxWith(id),
    change,
    setProvider,
    setGoogle,
    toggleServers,
    test,
    testInbox,
    connect,
    checkInbox,
    disconnectInbox,
    save,
    remove,
    mayLeave: async () => !editor.isTouched || (await confirmDiscard()),
  };
  /** Counts the changes. The result of a test only applies to the values for which it was started. */
  let edits = 0;
  let begun = 0;

  /** Runs one request at a time. False when the user has left the form or cancelled the request. */
  async function working(work: Work, run: (isWanted: () => boolean) => Promise<unknown>): Promise<boolean> {
    if (editor.work) return false;
    const own = ++begun;
    editor.work = work;
    draw();
    await run(() => own === begun);
    if (own !== begun) return false;
    editor.work = undefined;
    if (!isGone()) draw();
    return !isGone();
  }

  function touched(): void {
    edits++;
    // What was said about the old values does not hold for the new ones.
    Object.assign(editor, { isTested: false, isTouched: true, result: NOTHING, inboxResult: NOTHING });
  }

  function change(changes: Partial<MailboxForm>): void {
    const { form } = editor;
    // The user name is nearly always the address.
    const username = !id && changes.fromEmail !== undefined && form.username === form.fromEmail;
    if (username) changes.username = changes.fromEmail;
    if (changes.smtpPort !== undefined) changes.smtpSecure = secureAfter(changes.smtpPort, form.smtpSecure);
    Object.assign(form, changes);
    touched();
    draw();
  }

  function setProvider(provider: Provider): void {
    Object.assign(editor.form, { provider }, PROVIDER_PRESETS[provider].servers);
    touched();
    draw();
  }

  /** Only for new mailboxes. Resets the test, which was for the other kind. */
  function setGoogle(isGoogle: boolean): void {
    // If the user has closed Google's page, they need not wait for the end of the request.
    if (editor.work === 'connecting') {
      begun++;
      editor.work = undefined;
    }
    Object.assign(editor, { isGoogle, connectionId: undefined, isTested: false, result: NOTHING });
    draw();
  }

  function toggleServers(): void {
    editor.showsServers = !editor.showsServers;
    draw();
  }

  const form = () => accountOf(editor.form, id, editor.connectionId);

  async function test(): Promise<void> {
    await working('testing', async () => {
      const tested = edits;
      const { password } = editor.form;
      const answer = await answerTo(
        tarvo.verifyEmailAccount({ accountId: id, account: form(), password: password || undefined }),
      );
      editor.isTested = answer.ok && tested === edits;
      editor.result = answer.ok
        ? { text: '✓ Sending connection works. Test inbox access separately.', tone: 'good' }
        : bad(answer.error || 'Could not connect. Check host, port and credentials.');
    });
  }

  async function testInbox(): Promise<void> {
    editor.inboxResult = { text: 'Checking inbox access...', tone: '' };
    await working('testing-inbox', async () => {
      const { password } = editor.form;
      const answer = await answerTo(
        tarvo.testEmailInbox({ accountId: id, account: form(), password: password || undefined }),
      );
      if (!answer.ok) {
        editor.inboxResult = bad(answer.error || 'Inbox connection failed.');
        return;
      }
      editor.inboxResult = { text: '✓ Inbox connection works. Save to start monitoring.', tone: 'good' };
      editor.folders = answer.folders;
      editor.form.inboxEnabled = true;
      editor.isTouched = true;
    });
  }

  /** The user has to continue in their own browser, which may take minutes. */
  async function connect(): Promise<void> {
    editor.result = { text: 'Complete the connection in your browser.', tone: '' };
    const isHere = await working('connecting', async (isWanted) => {
      const answer = await answerTo(tarvo.connectGoogleEmail({ accountId: id }));
      if (!isWanted()) return;
      if (!answer.ok) {
        editor.result = bad(answer.error || 'Google connection failed.');
        return;
      }
      editor.connectionId = answer.connectionId;
      Object.assign(editor.form, { fromEmail: answer.email, username: answer.email });
      editor.isTested = true;
      editor.isTouched = true;
      editor.result = { text: 'Google connected. Save your sender details to finish.', tone: 'good' };
    });
    if (isHere && id) await readMailboxes();
  }

  async function checkInbox(): Promise<void> {
    if (!id) return;
    await working('checking', async () => {
      const answer = await answerTo(tarvo.syncEmailInbox({ accountId: id }));
      if (!answer.ok) editor.result = bad(answer.error || 'Inbox check failed.');
      await readMailboxes();
    });
  }

  async function disconnectInbox(): Promise<void> {
    if (!id) return;
    const question = 'Disconnect inbox monitoring? Follow-ups and scheduled outreach will pause.';
    if (!(await confirmDialog(question, { yes: 'Disconnect', danger: true }))) return;
    const answer = await answerTo(tarvo.disconnectEmailInbox({ accountId: id }));
    await readMailboxes();
    if (isGone()) return;
    if (answer.ok) return reopen(id);
    editor.result = bad(answer.error || 'Could not disconnect the inbox.');
    draw();
  }

  async function save(): Promise<void> {
    const { isGoogle, connectionId } = editor;
    const standing = { isNew: !id, isGoogle, isConnected: connectionId !== undefined };
    const problem = problemOf(editor.form, standing);
    editor.result = problem ? bad(problem.text) : NOTHING;
    if (problem) {
      draw();
      // The field may be out of sight.
      document.getElementById(`mailbox-${problem.field}`)?.focus();
      return;
    }
    // A new mailbox is only saved after a successful test with these settings.
    if (!id && !isGoogle && !editor.isTested) await test();
    if (!id && !isGoogle && !editor.isTested) return;
    let isSaved = false;
    const isHere = await working('saving', async () => {
      const { password } = editor.form;
      const answer = await answerTo(
        tarvo.saveEmailAccount({ account: form(), password: password || undefined }),
      );
      isSaved = answer.ok;
      if (!answer.ok) {
        editor.result = bad(answer.error || 'Could not save the account.');
        // Google's permission is only kept for a few minutes, so the user has to give it again.
        editor.connectionId = undefined;
        return;
      }
      const before = account?.from_email ?? '';
      const isMoved = before !== '' && before.toLowerCase() !== form().fromEmail?.trim().toLowerCase();
      const result = answer.verified
        ? 'Email account saved & verified'
        : 'Saved — but verification failed; re-test before sending';
      showSimpleToast(
        isMoved ? `${result}. Follow-ups wait where answers would still arrive at ${before}.` : result,
      );
      await mailboxStored();
    });
    if (isHere && isSaved) done();
  }

  async function remove(): Promise<void> {
    if (!account) return;
    let isRemoved = false;
    const isHere = await working('removing', async () => {
      const problem = await removeMailbox(account);
      isRemoved = problem === '';
      editor.result = problem ? bad(problem) : NOTHING;
    });
    if (isHere && isRemoved) done();
  }

  return editor;
}
