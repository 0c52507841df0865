// Sends through a real mail server, for one test.

import { afterAll, afterEach, beforeAll, beforeEach, vi } from 'vitest';
import { accountRequests } from '../../../src/email/accounts/accounts.ts';
import { checkSend } from '../../../src/email/inbox/eligibility.ts';
import type { Inbox } from '../../../src/email/inbox/inbox.ts';
import { createMailSecrets } from '../../../src/email/mail-secrets.ts';
import { reviewRequests } from '../../../src/email/review/review.ts';
import { createSending } from '../../../src/email/sending/sending.ts';
import type {
  Agent,
  AnswerOf,
  Channel,
  EmailSendProgress,
  Handler,
  Handlers,
  PayloadOf,
} from '../../../src/shared/shared.ts';
import { type MailServer, startMailServer } from '../../doubles/mail/mail.ts';
import { testHost } from '../../shell/host.ts';
import { campaignIn, MAILBOX, temporaryEmails } from '../store/temporary.ts';
import { box } from './box.ts';

/** One server for all tests of a file. Problems that one test has set up are removed before the next. */
export function mailServer(): () => MailServer {
  // Assigned only once beforeAll has run, which is why callers get a function and not the server.
  // Calling it while the tests are still being collected gives undefined.
  let server: MailServer;
  beforeAll(async () => {
    server = await startMailServer();
  });
  beforeEach(() => {
    server.office.envelopeRefusal = undefined;
    server.office.refusal = undefined;
    server.office.afterDelivery = undefined;
  });
  afterEach(({ task }) => {
    if (task.result?.state === 'fail') console.log(server.readLog());
  });
  // The optional call covers a failed start: the variable is then still undefined, and a plain
  // call would add a second error.
  afterAll(() => server?.close());
  return () => server;
}

export const agent: Agent = { id: 'a', platform: 'email-outreach', personaName: 'Ada' };

/**
 * Needs a server that has already started, so call it inside a test or a hook.
 */
export function senderAt(server: MailServer) {
  const { host, store, events } = testHost();
  store.saveAgents([agent]);
  const db = temporaryEmails();
  const secrets = createMailSecrets(box);
  const user = { isPaused: false, isSignedOut: false, isWriting: false };
  const inbox: Pick<
    Inbox,
    | 'sync'
    | 'disconnect'
    | 'saveGoogleAccount'
    | 'configureInbox'
    | 'beforeSend'
    | 'checkSend'
    | 'refusedLogin'
  > = {
    sync: vi.fn(async () => ({ ok: true as const })),
    disconnect: vi.fn(),
    saveGoogleAccount: () => null,
    configureInbox: vi.fn(),
    // Goes through the inbox object at call time, so a test that replaces inbox.checkSend changes
    // this path too.
    beforeSend: async (message, account) => inbox.checkSend(message, account.id),
    refusedLogin: () => undefined,
    checkSend: (message, accountId) => checkSend(db, message, accountId),
  };
  // The address doubles as the login name. A test can pass another password to store a login that
  // differs from the server's own.
  const mailbox = (fromEmail = MAILBOX.fromEmail, password = server.password) => {
    const id = db.saveAccount({
      ...MAILBOX,
      fromEmail,
      smtpHost: server.host,
      smtpPort: server.ports.smtps,
      smtpSecure: true,
      username: fromEmail,
      secretEnc: secrets.encryptSecret(password),
    });
    // Marks the account without logging in, so a wrong password does not show here.
    db.setAccountVerified(id);
    // The inbox counts as just checked, whatever the clock of the test shows.
    const isRead = {
      inbox_enabled: 1,
      inbox_status: 'ready',
      inbox_last_sync: '2099-01-01T00:00:00.000Z',
    } as const;
    db.updateInboxAccount(id, isRead);
    return id;
  };
  const sending = createSending(host, {
    db,
    secrets,
    inbox: inbox as Inbox,
    // These are functions so that a test can change a flag in user midway and the next call sees
    // it.
    isPaused: () => user.isPaused,
    isSignedOut: () => user.isSignedOut,
    isTextOpen: () => user.isWriting,
  });
  // All three groups share one sending object, so they act on the same queue. On a repeated
  // channel the later spread wins.
  const handlers: Handlers = {
    ...sending.handlers,
    ...accountRequests(host, { db, secrets, sending, inbox }),
    ...reviewRequests(host, { db, sending }),
  };
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await (handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>;
  const progress = () =>
    events.filter(([name]) => name === 'outreach-email-progress').map(([, it]) => it as EmailSendProgress);
  return {
    ...campaignIn(db),
    host,
    store,
    db,
    events,
    secrets,
    user,
    inbox,
    mailbox,
    sending,
    handlers,
    ask,
    progress,
    /** The progress reports since the last call. Waits until the queue is idle. */
    async outcome(): Promise<string[]> {
      // waitFor retries until the callback stops throwing. The check for no reports matters
      // because a queue that has not started also looks idle. If nothing is ever reported, this
      // fails by timeout.
      await vi.waitFor(() => {
        if (sending.isSending() || progress().length === 0) throw new Error('It goes on.');
      });
      const told = progress()
        .filter(({ phase }) => phase !== 'idle' && phase !== 'queued' && phase !== 'waiting')
        .map(({ phase, messageId, error }) =>
          [phase, db.getMessage(messageId ?? '')?.email?.split('@')[0], error].filter(Boolean).join(' '),
        );
      // Emptied in place because progress() reads this same array. Events of other kinds go too,
      // so read those before calling outcome().
      events.length = 0;
      return told;
    },
  };
}
