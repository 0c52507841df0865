// The page on which work on a site ended. Some sites lead the agent to their login, or show something that the user
// has to answer first, such as new terms.

import type { Page } from 'puppeteer-core';
import { isLoginAddress, isOnPlatform, loginPlatform } from '../browser/browser.ts';
import type { Agent, EmitAgentEvent } from '../shared/shared.ts';
import { isUsualPage, platformLogins, readStatus, SendError } from '../sites/sites.ts';

/** Does the work on this page. Tells afterwards if the site shows something there that is in the way. */
export async function tellingLastPage<T>(
  agent: Pick<Agent, 'platform'>,
  { emit, page }: { emit: EmitAgentEvent; page: Page },
  work: () => Promise<T>,
): Promise<T> {
  const tell = async (error?: unknown) => {
    const shown = await readLastPage(agent, page, error);
    if (shown === 'login') emit('status', 'needs-login');
    if (shown === 'strange' || shown === 'error') emit('strange-page', { isError: shown === 'error' });
  };
  try {
    const result = await work();
    await tell();
    return result;
  } catch (error) {
    await tell(error);
    throw error;
  }
}

async function readLastPage(
  { platform }: Pick<Agent, 'platform'>,
  page: Page,
  error: unknown,
): Promise<'login' | 'strange' | 'error' | undefined> {
  const site = loginPlatform(platform);
  if (!site) return undefined;
  if (isLoginMissing(error)) return 'login';
  const login = platformLogins[site];
  if (!isOnPlatform(login, page.url())) return undefined;
  if (isLoginAddress(page.url(), login.loggedOutPaths)) return 'login';
  try {
    if (await isUsualPage(page, site)) return undefined;
    return (await readStatus(page)) >= 500 ? 'error' : 'strange';
  } catch {
    return undefined; // the page is gone
  }
}

export const isLoginMissing = (error: unknown): boolean =>
  error instanceof SendError && error.code === 'login_required';
