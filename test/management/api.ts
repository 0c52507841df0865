// The management API with stored agents, used like from another program on this computer.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { onTestFinished } from 'vitest';
import { routes } from '../../src/management/management.ts';
import type { ManagementServices } from '../../src/management/route.ts';
import { createServer } from '../../src/management/server.ts';
import type { AgentState, Handlers } from '../../src/shared/shared.ts';
import { createRegistry } from '../../src/shell/registry.ts';
import { type Host, readJson } from '../../src/store/store.ts';
import { builderFor } from '../builder/setup.ts';

/** Changes to agents are really made. `others` handles all other requests. */
export async function apiFor(agents: object[], others: Handlers = {}) {
  const builder = builderFor(agents);
  return { ...builder, ...(await serve(builder.host, { ...builder.handlers, ...others })) };
}

/** No agent is working, and nothing delays a text. */
export const IDLE: ManagementServices['engine'] = {
  runStateOf: () => ({ state: 'none', note: '' }),
  blockReasonAt: () => undefined,
  dailyCapFor: () => undefined,
  isIdle: () => true,
};

/** Starts the API with these services. */
export async function serve(
  host: Host,
  handlers: Handlers,
  {
    recordFeedback = () => ({ ok: false }),
    outreach = { getMessage: () => null },
    engine = IDLE,
  }: Partial<ManagementServices> = {},
) {
  const registry = createRegistry();
  registry.register(handlers);
  const changed: string[] = [];
  const file = join(host.store.dataDir, 'mcp.json');
  const server = createServer({
    appVersion: host.appVersion,
    file,
    onChanged: (path) => void changed.push(path),
    routes: routes(host, {
      invoke: registry.invoke,
      loadAgentState: ({ id, platform }) =>
        readJson<AgentState>(host.store.getStateFile(id, platform)) ?? { date: '2026-01-01', log: [] },
      recordFeedback,
      outreach,
      engine,
    }),
  });
  await server.start();
  onTestFinished(server.stop);
  return { changed, ask: client(file) };
}

/** Reads address and token from the file that the application writes. */
export function client(file: string) {
  const { port, token } = JSON.parse(readFileSync(file, 'utf8'));
  return async (method: string, path: string, body?: unknown) => {
    const response = await fetch(`http://127.0.0.1:${port}/v1${path}`, {
      method,
      headers: { authorization: `Bearer ${token}` },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    // biome-ignore lint/suspicious/noExplicitAny: each test knows what answer it expects
    return { status: response.status, ...((await response.json()) as any) };
  };
}
