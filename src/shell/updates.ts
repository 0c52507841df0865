// New versions of the application. Nothing brings them yet, so the status stays as it starts; what is
// here waits for running agents before it ends the application to install one.

import type { Handlers, UpdateStatus } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';

const IDLE_CHECK = 15_000;

export interface UpdatesOptions {
  /** Version that is said to wait for its installation, to try the page with. */
  fakeVersion?: string;
  isIdle(): boolean;
  /** Ends the application; what was downloaded installs then. */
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
          // After the answer, which the page still waits for.
          setImmediate(quit);
          return { ok: true };
        }
        if (status.state === 'ready') waitUntilIdle();
        return { ok: true, deferred: true };
      },
    },
  };
}
