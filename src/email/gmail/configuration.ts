// The OAuth client with which the application asks Google for access. Without one, Google mailboxes use a
// password like all others.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';

interface GoogleConfig {
  clientId?: string;
  clientSecret?: string;
  publicReady?: boolean;
}

export interface Configuration {
  clientId: string;
  /** Some clients have none. */
  clientSecret: string;
  enabled: boolean;
}

export const UNAVAILABLE =
  'Google sign-in is not set up here. Gmail works under "Other mailbox" too, with an app password.';

let shipped: GoogleConfig | undefined;

export function configuration(env: NodeJS.ProcessEnv): Configuration {
  shipped ??= JSON.parse(
    readFileSync(join(import.meta.dirname, 'google-config.json'), 'utf8'),
  ) as GoogleConfig;
  const clientId = env.TARVO_GMAIL_CLIENT_ID || shipped.clientId || '';
  const clientSecret = env.TARVO_GMAIL_CLIENT_SECRET || shipped.clientSecret || '';
  const isReady = env.TARVO_GMAIL_PUBLIC_READY === '1' || shipped.publicReady === true;
  return { clientId, clientSecret, enabled: Boolean(clientId) && isReady };
}
