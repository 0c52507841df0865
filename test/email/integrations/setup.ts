// The services that a user can connect, for one test.

import { onTestFinished } from 'vitest';
import {
  createIntegrations,
  type IntegrationServices,
} from '../../../src/email/integrations/integrations.ts';
import { createMailSecrets } from '../../../src/email/mail-secrets.ts';
import type { AnswerOf, Channel, Handler, PayloadOf } from '../../../src/shared/shared.ts';
import { testHost } from '../../shell/host.ts';
import { box } from '../sending/box.ts';
import { campaignIn, temporaryEmails } from '../store/temporary.ts';

export function integrationsFor(more: Partial<IntegrationServices> = {}) {
  const { host, store, events } = testHost();
  const db = temporaryEmails(store.userDataDir);
  const secrets = createMailSecrets(box);
  const integrations = createIntegrations(host, { db, secrets, ...more });
  onTestFinished(integrations.close);
  const ask = async <C extends Channel>(channel: C, payload: PayloadOf<C>) =>
    (await (integrations.handlers[channel] as Handler<C>)(payload, { via: 'app' })) as AnswerOf<C>;
  return { ...campaignIn(db), ...integrations, host, store, events, db, secrets, ask };
}
