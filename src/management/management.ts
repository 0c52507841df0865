// The local management API: programs on this computer, such as a coding assistant, work with agents and
// review queues as the window's pages do. Each subject has a file of routes beside this one; changes go
// through the same requests as on a page, with the same limits, pauses and refusals.

import { join } from 'node:path';
import { type Handlers, type McpConnectStatus, messageOf } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { agentRoutes } from './agents/agents.ts';
import { draftRoutes } from './drafts/drafts.ts';
import { emailRoutes } from './emails/emails.ts';
import { messageRoutes } from './messages.ts';
import { ownPostRoutes } from './own-posts.ts';
import type { ManagementServices, Route } from './route.ts';
import { createServer } from './server.ts';

/** Makes the API known to an assistant; the program behind it is installed separately. */
const CONNECTOR = 'tarvo-connector';

export function createManagement(host: Host, services: ManagementServices) {
  const { store, emit, sendLog } = host;
  const server = createServer({
    appVersion: host.appVersion,
    file: join(store.dataDir, 'mcp.json'),
    routes: routes(host, services),
    onChanged: (path) => emit('mcp-mutated', { path }),
  });

  const status = (): { ok: true } & McpConnectStatus => ({
    ok: true,
    enabled: Boolean(store.getFlag('mcpEnabled')),
    listening: server.port() > 0,
    port: server.port(),
    commands: {
      claude: `claude mcp add tarvo -- ${CONNECTOR}`,
      codex: `codex mcp add tarvo -- ${CONNECTOR}`,
    },
  });
  const handlers: Handlers = {
    'get-mcp-connect-info': status,
    // The port is known only a moment after this answer.
    'set-mcp-enabled'(isWanted) {
      store.setFlag('mcpEnabled', isWanted === true);
      if (isWanted === true)
        server.start().catch(() => {}); // the server's state tells the failure
      else server.stop();
      return status();
    },
  };

  return {
    handlers,
    async startIfEnabled(): Promise<void> {
      if (!store.getFlag('mcpEnabled')) return;
      try {
        await server.start();
      } catch (error) {
        sendLog({ level: 'warn', msg: `MCP API did not start: ${messageOf(error)}` });
      }
    },
    stop: server.stop,
  };
}

/** No two routes match the same request, so their order does not matter. */
export function routes(host: Host, services: ManagementServices): Route[] {
  return [
    ...agentRoutes(host, services),
    ...draftRoutes(host, services),
    ...ownPostRoutes(services),
    ...messageRoutes(host, services),
    ...emailRoutes(host, services),
  ];
}
