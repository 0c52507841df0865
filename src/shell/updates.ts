// New versions of the application. Nothing downloads them yet, so the status never changes. An installation
// waits for running agents before it ends the application.

import type { Handlers, UpdateStatus } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

const IDLE_CHECK = 15_000;

export interface UpdatesOptions {
  /** A version that the page shows as ready to install, for testing the page. */
  fakeVersion?: string;
  isIdle(): boolean;
  /** Ends the application, which then installs the downloaded version. */
  quit(): void;
}

export interface Updates {
  status(): UpdateStatus;
  handlers: Handlers;
}

export function createUpdates(
  host: Pick<Host, 'emit'>,
  { fakeVersion, isIdle, quit }: UpdatesOptions,
): Updates {
  let status: UpdateStatus = fakeVersion ? { state: 'ready', version: fakeVersion } : { state: 'idle' };

  const waitUntilIdle = () => {
    status = { ...status, state: 'waiting-idle' };
    host.emit('update-status', status);
    setInterval(() => isIdle() && quit(), IDLE_CHECK).unref();
  };

  return {
    status: () => status,
    handlers: {
      'get-update-status': () => status,
      'install-update-now'() {
        if (status.state !== 'ready' && status.state !== 'waiting-idle')
          return { ok: false, reason: 'not-ready' };
        if (isIdle()) {
          // The page still waits for the answer, so quit after it was sent.
          setImmediate(quit);
          return { ok: true };
        }
        if (status.state === 'ready') waitUntilIdle();
        return { ok: true, deferred: true };
      },
    },
  };
}
