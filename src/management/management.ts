// The local management API. Programs on this computer, such as a coding assistant, can use agents and review
// queues like the window's pages. Each subject has its own file of routes. Changes go through the same
// requests as those of a page, with the same limits, pauses and refusals.

import { join } from 'node:path';
import { SIGNED_OUT } from '../engine/engine.ts';
import { type Handlers, isRecord, type McpConnectStatus, messageOf } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { agentRoutes } from './agents/agents.ts';
import { draftRoutes } from './drafts/drafts.ts';
import { emailRoutes } from './emails/emails.ts';
import { messageRoutes } from './messages.ts';
import { ownPostRoutes } from './own-posts.ts';
import type { Invoke, ManagementServices, Route } from './route.ts';
import { createServer } from './server.ts';

/**
 * The configuration that makes the API known to an assistant. The program that it starts is installed
 * separately.
 */
const CONNECTOR = 'tarvo-connector';

export function createManagement(host: Host, services: ManagementServices) {
  const { store, emit, sendLog, session } = host;
  /** A program that is told to resume runs would find only the sign-in page in the window. */
  const invoke: Invoke = async (channel, payload) => {
    const answer = await services.invoke(channel, payload);
    const isPaused = isRecord(answer) && 'reason' in answer && answer.reason === 'session_automation_paused';
    return isPaused && !session.currentUser() ? { ...answer, error: SIGNED_OUT } : answer;
  };
  const server = createServer({
    appVersion: host.appVersion,
    file: join(store.dataDir, 'mcp.json'),
    routes: routes(host, { ...services, invoke }),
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
    // The server starts in the background, so this answer does not contain its port yet.
    'set-mcp-enabled'(isWanted) {
      store.setFlag('mcpEnabled', isWanted === true);
      if (isWanted === true)
        server.start().catch(() => {}); // `status` reports the failure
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
