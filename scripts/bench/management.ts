// Requests to the local API, compared with the same request from a page; without the connection.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { answerer } from '../../src/management/answerer.ts';
import { routes } from '../../src/management/management.ts';
import type { ManagementServices } from '../../src/management/route.ts';
import { createLiveAgents } from '../../src/shell/automation.ts';
import { createRegistry } from '../../src/shell/registry.ts';
import { createStore, type Host } from '../../src/store/store.ts';
import { idleEngine } from '../../test/shell/host.ts';
import { compared } from '../compared.ts';
import { liveForAYear } from '../year.ts';

export async function bench() {
  const userDataDir = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  try {
    liveForAYear(userDataDir);
    // Sealing and opening hand the text back unchanged, so no time goes into encryption.
    const secrets = { available: false, seal: String, open: String };
    const store = createStore({ userDataDir, secrets });
    const registry = createRegistry();
    registry.register({ 'get-agents': createLiveAgents(store, idleEngine).all });
    // The registry is spread last, so its functions win over those of the same name in
    // `idleEngine`.
    const services = { ...idleEngine, ...registry } as unknown as ManagementServices;
    // The routes are called directly with a request made by hand, so neither a socket nor the
    // parsing of HTTP is part of the time.
    const answer = answerer(routes({ store } as Host, services), () => {});
    const request = {
      method: 'GET',
      path: '/v1/agents',
      query: new URLSearchParams(),
      headers: {},
      body: '',
      isTooLong: false,
    };
    // Both sides ask for the same agents. The page's side includes turning them into JSON, as
    // otherwise it would be spared work that an answer in text needs. Each round asks 20 times,
    // since one request is short.
    return [
      await compared(
        'the agents as programs read them, beside the same for a page',
        () => answer(request),
        async () => JSON.stringify(await registry.answer('get-agents', undefined)),
        { times: 20, goal: 3 },
      ),
    ];
  } finally {
    rmSync(userDataDir, { recursive: true, force: true });
  }
}
