// Where the providers answer.

export interface ProviderEndpoints {
  openai: string;
  claude: string;
  openrouter: string;
  gemini: string;
  ollama: string;
}

export type Provider = keyof ProviderEndpoints;

const PUBLIC: ProviderEndpoints = {
  openai: 'https://api.openai.com/v1',
  claude: 'https://api.anthropic.com',
  openrouter: 'https://openrouter.ai/api/v1',
  gemini: 'https://generativelanguage.googleapis.com/v1beta/openai',
  ollama: 'http://127.0.0.1:11434',
};

/**
 * The providers' own addresses, or one server in place of them all, which keeps their paths. For
 * tests and the sandbox: `TARVO_PROVIDERS_URL` names such a server for the whole application.
 */
export function providerEndpoints(server = process.env.TARVO_PROVIDERS_URL): ProviderEndpoints {
  if (!server) return PUBLIC;
  const at = (address: string) => new URL(server).origin + new URL(address).pathname.replace(/\/$/, '');
  return {
    openai: at(PUBLIC.openai),
    claude: at(PUBLIC.claude),
    openrouter: at(PUBLIC.openrouter),
    gemini: at(PUBLIC.gemini),
    ollama: at(PUBLIC.ollama),
  };
}
