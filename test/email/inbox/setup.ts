// A shop whose mailbox is checked for replies, with the real database, the real mail server, and the stand-in
// for Google where it is needed.

import { vi } from 'vitest';
import { createInbox } from '../../../src/email/inbox/inbox.ts';
import type { EventName, Handlers, PayloadOf } from '../../../src/shared/shared.ts';
import type { GoogleDouble } from '../../doubles/google/google.ts';
import type { MailServer } from '../../doubles/mail/mail.ts';
import { testHost } from '../../shell/host.ts';
import { campaignIn, MAILBOX, temporaryEmails } from '../store/temporary.ts';

const seal = (text: unknown) => `sealed ${Buffer.from(String(text)).toString('base64')}`;

let shops = 0;

export function inboxOf({ mail, google }: { mail?: MailServer; google?: GoogleDouble } = {}) {
  const db = temporaryEmails();
  const { host } = testHost();
  const emit = vi.fn<(event: EventName, payload: unknown) => void>();
  const neverOnLinkedin = vi.fn<(url: string, name?: string) => void>();
  const inbox = createInbox(
    { ...host, emit, broadcastCalendarUpdate: (payload = {}) => emit('calendar-updated', payload) },
    {
      db,
      google: google?.addresses,
      env: google ? { TARVO_GMAIL_CLIENT_ID: 'tarvo', TARVO_GMAIL_PUBLIC_READY: '1' } : {},
      secrets: {
        encryptSecret: seal,
        decryptSecret: ({ secret_enc }) => Buffer.from(String(secret_enc).slice(7), 'base64').toString(),
      },
      openAddress: async (address) => (await fetch(address)).ok,
      neverOnLinkedin,
    },
  );
  return {
    db,
    inbox,
    hasNetwork: vi.mocked(host.hasNetwork),
    emit,
    neverOnLinkedin,
    campaign: campaignIn(db),

    /** Creates a mailbox on the mail server, with its inbox connected. */
    account(fromEmail = `ada${++shops}@shop.example`): string {
      const id = db.saveAccount({
        ...MAILBOX,
        fromEmail,
        username: fromEmail,
        imapHost: mail?.host,
        imapPort: mail?.ports.imaps,
        secretEnc: seal(mail?.password),
      });
      inbox.configureInbox(id, { inboxEnabled: true });
      return id;
    },

    /** Sends a request like a page. */
    ask: <C extends keyof Handlers>(channel: C, payload: PayloadOf<C>) =>
      Promise.resolve(
        (inbox.handlers[channel] as (payload: unknown, caller: unknown) => unknown)(payload, { via: 'app' }),
      ),
  };
}
