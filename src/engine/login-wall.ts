// Some sites end a login while an agent works, and then show their login page instead of posts.

import type { Page } from 'puppeteer-core';
import { isLoginAddress, isOnPlatform, loginPlatform } from '../browser/browser.ts';
import type { Agent } from '../shared/shared.ts';
import { platformLogins, SendError } from '../sites/sites.ts';

/** Whether the agent's site asks for a login on this page, or has refused something for want of one. */
export function meetsLoginWall({ platform }: Pick<Agent, 'platform'>, page: Page, error?: unknown): boolean {
  if (error instanceof SendError && error.code === 'login_required') return true;
  const site = loginPlatform(platform);
  if (!site) return false;
  const login = platformLogins[site];
  return isOnPlatform(login, page.url()) && isLoginAddress(page.url(), login.loggedOutPaths);
}
