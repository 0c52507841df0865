// The agents' browser as the window shows it, and the logins to the platforms.

import type { PlatformKey } from '../records/records.ts';
import { id } from './needs.ts';
import { answers } from './request.ts';

/** Where the page has room for the browser, in CSS pixels; `vw` and `vh` measure the whole page. */
export interface BrowserBounds {
  x: number;
  y: number;
  width: number;
  height: number;
  vw: number;
  vh: number;
  /** Shows only the last picture, dimmed and without input: the browser itself is free for others. */
  rests?: boolean;
}

/** Answers when the login is seen or the wait for it ends. */
const login = () => answers<undefined, { error: null }>();

export const browserRequests = {
  'open-browser-for-login': login().as('openBrowserForLogin'),
  'open-browser-for-instagram-login': login().as('openBrowserForInstagramLogin'),
  'open-browser-for-facebook-login': login().as('openBrowserForFacebookLogin'),
  'open-browser-for-linkedin-login': login().as('openBrowserForLinkedInLogin'),
  'open-browser-for-threads-login': login().as('openBrowserForThreadsLogin'),
  'open-browser-for-reddit-login': login().as('openBrowserForRedditLogin'),
  'confirm-login': answers<PlatformKey>().as('confirmLogin'),
  /** Null takes the browser off the window. */
  'set-browser-bounds': answers<BrowserBounds | null, unknown, { legacy: true }>().as('setBrowserBounds'),
  'set-trial-browser': answers<boolean, unknown, { legacy: true }>().as('setTrialBrowser'),
  /** An agent that needs no login answers `required` false and no platform. */
  'check-agent-login': answers<
    string,
    { platform: string | null; loggedIn: boolean | null; checkedAt?: string; required: boolean }
  >()
    .needs(id)
    .internal(),
  /** Shows the agents' page in place of one that the user has opened. */
  'show-agent-view': answers<undefined>().as('showAgentView'),
  'open-in-app-browser': answers<{ url: string }>().as('openInAppBrowser'),
};
