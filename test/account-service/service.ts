import { onTestFinished } from 'vitest';
import { startAccountService } from '../../src/account-service/account-service.ts';

interface Answer {
  status: number;
  // biome-ignore lint/suspicious/noExplicitAny: tests look into it as they need
  answer: any;
}

/** The real service, with the few steps of a browser and of the application in front of it. */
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

/** What the button of the sign-in page sends; null when the page has none. */
export async function ticketOf(url: string, callback: string): Promise<string | null> {
  const page = await fetch(`${url}/auth/google?callback=${encodeURIComponent(callback)}`);
  return /name="ticket" value="([^"]+)"/.exec(await page.text())?.[1] ?? null;
}

/** Signs in as a person does in the browser; gives the address that the browser is sent to. */
export async function pressButton(url: string, callback = 'http://127.0.0.1:9/callback'): Promise<URL> {
  const body = new URLSearchParams({ ticket: (await ticketOf(url, callback)) ?? '' });
  const answer = await fetch(`${url}/auth/google`, { method: 'POST', body, redirect: 'manual' });
  return new URL(answer.headers.get('location') ?? 'none:');
}
