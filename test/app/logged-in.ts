// Starts the whole application, signed in, with fast agents whose browser is logged in to the stand-ins.

import { pathToFileURL } from 'node:url';
import puppeteer, { type CookieData } from 'puppeteer-core';
import { vi } from 'vitest';
import { startApplication } from './application.ts';

export const PACE = pathToFileURL(`${import.meta.dirname}/../doubles/pace.ts`);

export interface LoggedIn {
  userDataDir: string;
  /** The port of the agents' browser; the same after a restart. */
  port: string;
  sites: { browserArgs: string };
  llm: { url: string };
  cookies: CookieData[];
  env?: Record<string, string>;
}

export async function startLoggedIn({ userDataDir, port, sites, llm, cookies, env }: LoggedIn) {
  const app = await startApplication({
    userDataDir,
    env: {
      TARVO_DEBUG_PORT: port,
      TARVO_BROWSER_ARGS: sites.browserArgs,
      TARVO_PROVIDERS_URL: llm.url,
      NODE_OPTIONS: `--import=${PACE}`,
      ...env,
    },
  });
  await app.signIn();
  const browserURL = `http://127.0.0.1:${port}`;
  await logInAt(browserURL, cookies);
  return { ...app, browserURL };
}

/** After a kill, the browser of the killed application may still be running for a moment. */
export async function logInAt(browserURL: string, cookies: CookieData[]): Promise<void> {
  const logIn = async () => {
    const browser = await puppeteer.connect({ browserURL });
    if (cookies.length > 0) await browser.setCookie(...cookies);
    await browser.disconnect();
  };
  await vi.waitFor(logIn, { timeout: 280_000 });
}
