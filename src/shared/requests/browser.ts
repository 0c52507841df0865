// The agents' browser as shown in the window, and the logins to the platforms.

import type { PlatformKey } from '../records/records.ts';
import { id } from './needs.ts';
import { answers } from './request.ts';

/**
 * The area of the page that is free for the browser, in CSS pixels. `vw` and `vh` are the size of the whole
 * page.
 */
export interface BrowserBounds {
  x: number;
  y: number;
  width: number;
  height: number;
  vw: number;
  vh: number;
  /** Show only the last picture, dimmed and without input, so that the browser can be used for other work. */
  rests?: boolean;
}

/** Answers when the user has logged in, or when the time for it is over. */
const login = () => answers<undefined, { error: null }>();

export const browserRequests = {
  'open-browser-for-login': login().as('openBrowserForLogin'),
  'open-browser-for-instagram-login': login().as('openBrowserForInstagramLogin'),
  'open-browser-for-facebook-login': login().as('openBrowserForFacebookLogin'),
  'open-browser-for-linkedin-login': login().as('openBrowserForLinkedInLogin'),
  'open-browser-for-threads-login': login().as('openBrowserForThreadsLogin'),
  'open-browser-for-reddit-login': login().as('openBrowserForRedditLogin'),
  'confirm-login': answers<PlatformKey>().as('confirmLogin'),
  /** Null removes the browser from the window. */
  'set-browser-bounds': answers<BrowserBounds | null, unknown, { legacy: true }>().as('setBrowserBounds'),
  'set-trial-browser': answers<boolean, unknown, { legacy: true }>().as('setTrialBrowser'),
  /** For an agent that needs no login, `required` is false and there is no platform. */
  'check-agent-login': answers<
    string,
    { platform: string | null; loggedIn: boolean | null; checkedAt?: string; required: boolean }
  >()
    .needs(id)
    .internal(),
  /** Shows the agents' page again, after the user has opened another one. */
  'show-agent-view': answers<undefined>().as('showAgentView'),
  'open-in-app-browser': answers<{ url: string }>().as('openInAppBrowser'),
};
