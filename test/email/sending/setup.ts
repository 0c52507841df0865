// Sending over a real mail server, for one test.

import { afterAll, beforeAll, beforeEach, vi } from 'vitest';
import { createMailSecrets, createSending, type InboxSide } from '../../../src/email/sending/sending.ts';
import type {
  Agent,
  AnswerOf,
  Channel,
  EmailSendProgress,
  Handler,
  PayloadOf,
} from '../../../src/shared/shared.ts';
import { type MailServer, startMailServer } from '../../doubles/mail/mail.ts';
import { testHost } from '../../shell/host.ts';
import { campaignIn, MAILBOX, temporaryEmails } from '../store/temporary.ts';

/** One server for all tests of a file; each begins without accidents. */
export function mailServer(): () => MailServer {
  let server: MailServer;
  beforeAll(async () => {
    server = await startMailServer();
  });
  beforeEach(() => {
    server.office.refusal = undefined;
    server.office.afterDelivery = undefined;
  });
  afterAll(() => server?.close());
  return () => server;
}

/** A keychain that anybody can open. */
export const box = {
  available: true,
  seal: (text: string) => Buffer.from(`sealed ${text}`).toString('base64'),
  open(sealed: string) {
    const text = Buffer.from(sealed, 'base64').toString();
    return text.startsWith('sealed ') ? text.slice(7) : null;
  },
};

export const agent: Agent = { id: 'a', platform: 'email-outreach', personaName: 'Ada' };

export function senderAt(server: MailServer, { ceilingMs }: { ceilingMs?: number } = {}) {
  const { host, store, events } = testHost();
  store.saveAgents([agent]);
  const db = temporaryEmails();
  const secrets = createMailSecrets(box);
  const pause = { isPaused: false };
  const inbox: Pick<InboxSide, 'beforeSend' | 'checkSend'> = {
    beforeSend: async (message, account) => inbox.checkSend(message, account.id),
    checkSend({ email, campaign_id, sequence_step }) {
      const protection = db.replyProtection(email, campaign_id);
      if (!protection || (protection.kind === 'replied' && sequence_step === 0)) return { ok: true };
      return { ok: false, protectionBlocked: true, error: protection.reason };
    },
  };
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
    db.setAccountVerified(id);
    return id;
  };
  const sending = createSending(host, {
    db,
    secrets,
    inbox: inbox as InboxSide,
    isPaused: () => pause.isPaused,
    ceilingMs,
  });
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await (sending.handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>;
  const progress = () =>
    events.filter(([name]) => name === 'outreach-email-progress').map(([, it]) => it as EmailSendProgress);
  return {
    ...campaignIn(db),
    host,
    store,
    db,
    events,
    secrets,
    pause,
    inbox,
    mailbox,
    sending,
    ask,
    progress,
    /** Whatever was told since the last time, once the queue rests. */
    async outcome(): Promise<string[]> {
      await vi.waitFor(() => {
        if (sending.isSending() || progress().length === 0) throw new Error('It goes on.');
      });
      const told = progress()
        .filter(({ phase }) => phase !== 'idle' && phase !== 'queued' && phase !== 'waiting')
        .map(({ phase, messageId, error }) =>
          [phase, db.getMessage(messageId ?? '')?.email?.split('@')[0], error].filter(Boolean).join(' '),
        );
      events.length = 0;
      return told;
    },
  };
}
