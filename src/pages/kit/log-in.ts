// Logging in to a platform in the agents' browser.

import { type IpcResult, platformChannel } from '../../shared/shared.ts';

/** Resolves when the login was detected, or when the application no longer waits for it. */
export function logIn(platform: string): Promise<IpcResult<unknown>> {
  const requests: Record<string, () => Promise<IpcResult<unknown>>> = {
    x: tarvo.openBrowserForLogin,
    threads: tarvo.openBrowserForThreadsLogin,
    instagram: tarvo.openBrowserForInstagramLogin,
    facebook: tarvo.openBrowserForFacebookLogin,
    linkedin: tarvo.openBrowserForLinkedInLogin,
    reddit: tarvo.openBrowserForRedditLogin,
  };
  return requests[platformChannel(platform)]();
}
