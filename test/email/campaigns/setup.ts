// Creates the campaigns of a business profile, with everything that is needed to send their e-mails.

import { vi } from 'vitest';
import { campaignRequests } from '../../../src/email/campaigns/requests.ts';
import type { RunOptions } from '../../../src/engine/engine.ts';
import type { AnswerOf, Channel, Handler, PayloadOf } from '../../../src/shared/shared.ts';
import type { MailServer } from '../../doubles/mail/mail.ts';
import { senderAt } from '../sending/setup.ts';

const NOWHERE = { host: 'localhost', password: 'x', ports: { smtps: 1 } } as MailServer;

/** Without a mail server, nothing is sent. */
export function campaignsAt(server = NOWHERE) {
  const desk = senderAt(server);
  // It accepts every search, so a test looks at the calls to learn what was asked for.
  const searchNow = vi.fn((_agentId: string, _options: RunOptions) => ({ ok: true as const }));
  const handlers = campaignRequests(desk.host, {
    db: desk.db,
    stopCampaign: desk.sending.withdrawCampaign,
    // Deleting removes the campaign from the store first and then withdraws its e-mails, whereas
    // stopping only withdraws them.
    deleteCampaign({ id }) {
      desk.db.deleteCampaign(id);
      desk.sending.withdrawCampaign(id);
    },
    keepTimes: desk.sending.keepTimes,
    refusedLogin: desk.sending.refusedLogin,
    mailboxOf: desk.sending.mailboxOf,
    searchNow,
    isPaused: () => false,
    isListBusy: () => false,
  });
  return {
    ...desk,
    searchNow,
    // Calls the handler directly, as if the app had asked. Payload and answer take their types
    // from the channel, and a handler may answer at once or later.
    campaigns: async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
      (await (handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>,
  };
}
