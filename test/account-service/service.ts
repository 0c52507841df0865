import { onTestFinished } from 'vitest';
import { startAccountService } from '../../src/account-service/account-service.ts';
import { pressButton } from './press-button.ts';

interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests read different answers
  answer: any;
}

/** Starts the real service, with helpers for what the browser and the application do. */
export async function accountService(dataDir: string, env: NodeJS.ProcessEnv = {}) {
  const { url, close } = await startAccountService(dataDir, env);
  onTestFinished(close);
  const call = async (path: string, token?: string, body?: unknown): Promise<Answer> => {
    const response = await fetch(`${url}${path}`, {
      method: body === undefined ? 'GET' : 'POST',
      headers: token ? { authorization: `Bearer ${token}` } : {},
      body: body === undefined ? undefined : JSON.stringify(body),
    });
    return { status: response.status, answer: await response.json() };
  };
  return { url, close, call, signIn: async () => (await pressButton(url)).searchParams.get('token') ?? '' };
}
