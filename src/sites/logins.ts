// How each platform shows that the user is logged in, and as whom. The sites change: this is the one place to mend.

import type { LoginPlatform, PlatformLogin } from '../browser/browser.ts';
import { readAccount as readFacebookAccount } from './facebook/account.ts';
import { LOGGED_OUT_PATHS as FACEBOOK } from './facebook/navigation.ts';
import { readAccount as readInstagramAccount } from './instagram/account.ts';
import { LOGGED_OUT_PATHS as INSTAGRAM } from './instagram/navigation.ts';
import { isPerson, readAccount as readLinkedInAccount } from './linkedin/account.ts';
import { LOGGED_OUT_PATHS as LINKEDIN } from './linkedin/navigation.ts';
import { type Dom, readPage } from './page-functions.ts';
import { readAccount } from './reddit/account.ts';
import { readAccount as readThreadsAccount } from './threads/account.ts';
import { LOGGED_OUT_PATHS as THREADS } from './threads/navigation.ts';
import { readAccount as readXAccount } from './x/account.ts';
import { LOGGED_OUT_PATHS as X } from './x/navigation.ts';

export const platformLogins: Record<LoginPlatform, PlatformLogin> = {
  twitter: {
    name: 'X',
    hosts: ['x.com', 'twitter.com'],
    loginPage: 'https://x.com/i/flow/login',
    cookie: 'auth_token',
    loggedOutPaths: X,
    isLoggedInPage: (page) =>
      readPage(page, (dom) => {
        const profile = dom.find('a[data-testid="AppTabBar_Profile_Link"]');
        return profile !== null && dom.isVisible(profile);
      }),
    async readAccount(page) {
      const { handle, id } = await readXAccount(page);
      return handle ? { name: handle, id } : undefined;
    },
  },
  instagram: {
    name: 'Instagram',
    hosts: ['instagram.com'],
    loginPage: 'https://www.instagram.com/accounts/login/',
    cookie: 'sessionid',
    loggedOutPaths: INSTAGRAM,
    isLoggedInPage: async (page) => (await readInstagramAccount(page)) !== undefined,
    readAccount: readInstagramAccount,
  },
  facebook: {
    name: 'Facebook',
    hosts: ['facebook.com'],
    loginPage: 'https://www.facebook.com/login/',
    cookie: 'c_user',
    loggedOutPaths: FACEBOOK,
    isLoggedInPage: (page) =>
      readPage(page, (dom) => dom.find('[role="feed"]') !== null && !dom.find('input[type="password"]')),
    readAccount: readFacebookAccount,
  },
  linkedin: {
    name: 'LinkedIn',
    hosts: ['linkedin.com'],
    loginPage: 'https://www.linkedin.com/login',
    cookie: 'li_at',
    loggedOutPaths: LINKEDIN,
    isLoggedInPage: (page) => readPage(page, hasControl, '^start a post'),
    readAccount: readLinkedInAccount,
    isAccount: isPerson,
  },
  threads: {
    name: 'Threads',
    hosts: ['threads.com', 'threads.net'],
    loginPage: 'https://www.threads.com/login',
    cookie: 'sessionid',
    loggedOutPaths: THREADS,
    isLoggedInPage: async (page) =>
      (await readPage(page, (dom) => dom.find('svg[aria-label="Create"]') !== null)) &&
      !(await readPage(page, hasControl, '^log in$')),
    readAccount: readThreadsAccount,
  },
  reddit: {
    name: 'Reddit',
    hosts: ['reddit.com'],
    loginPage: 'https://www.reddit.com/login/',
    cookie: 'reddit_session',
    loggedOutPaths: ['/login'],
    isLoggedInPage: (page) => readPage(page, hasControl, 'user menu'),
    readAccount,
  },
};

/** Whether a visible button or link is called like that. */
function hasControl(dom: Dom, name: string): boolean {
  const wanted = new RegExp(name, 'i');
  return dom
    .findAll('button, a[href], [role="button"]')
    .some((control) => wanted.test(dom.labelOf(control)) && dom.isVisible(control));
}
