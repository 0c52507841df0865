// The local management API: switching it on, and how to connect to it.

import { answers } from './request.ts';

export interface McpConnectStatus {
  enabled: boolean;
  listening: boolean;
  /** 0 while the server is not listening, even right after it was switched on. */
  port: number;
  /** Commands that register the connection with an assistant. */
  commands: { claude: string; codex: string };
}

export const managementRequests = {
  'get-mcp-connect-info': answers<undefined, McpConnectStatus>().as('getMcpConnectInfo'),
  'set-mcp-enabled': answers<boolean, McpConnectStatus>().as('setMcpEnabled'),
};
