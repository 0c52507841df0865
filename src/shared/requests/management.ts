// The local management API, as the window switches it on and shows how to connect to it.

import { answers } from './request.ts';

export interface McpConnectStatus {
  enabled: boolean;
  listening: boolean;
  /** 0 while the server is not listening, also right after it was switched on. */
  port: number;
  /** Command lines that make the connection known to an assistant. */
  commands: { claude: string; codex: string };
}

export const managementRequests = {
  'get-mcp-connect-info': answers<undefined, McpConnectStatus>().as('getMcpConnectInfo'),
  'set-mcp-enabled': answers<boolean, McpConnectStatus>().as('setMcpEnabled'),
};
