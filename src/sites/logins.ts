// How each platform shows whether the user is logged in, and with which account. When a site changes, fix it
// here.

import type { Page } from 'puppeteer-core';
import type { LoginPlatform, PlatformLogin } from '../browser/browser.ts';
import { SITE_NAMES, type SiteAccount } from '../shared/shared.ts';
import { isNamed, readAccount as readFacebookAccount } from './facebook/account.ts';
import { homeUrl as facebookHome } from './facebook/addresses.ts';
import { LOGGED_OUT_PATHS as FACEBOOK } from './facebook/navigation.ts';
import { readAccount as readInstagramName } from './instagram/account.ts';
import { LOGGED_OUT_PATHS as INSTAGRAM, openHome as openInstagram } from './instagram/navigation.ts';
import type { Label } from './labels.ts';
import { isPerson, readAccount as readLinkedInAccount } from './linkedin/account.ts';
import { feedUrl } from './linkedin/addresses.ts';
import { LOGGED_OUT_PATHS as LINKEDIN, navigate as openLinkedIn } from './linkedin/navigation.ts';
import { load } from './loading.ts';
import { type Dom, readPage } from './page-functions.ts';
import { waitFor } from './polling.ts';
import { findAccount, readAccount } from './reddit/account.ts';
import { readAccount as readThreadsName } from './threads/account.ts';
import { homeUrl as threadsHome } from './threads/addresses.ts';
import { LOGGED_OUT_PATHS as THREADS } from './threads/navigation.ts';
import { readAccount as readX } from './x/account.ts';
import { homeUrl as xHome } from './x/addresses.ts';
import { LOGGED_OUT_PATHS as X } from './x/navigation.ts';

/** How long to wait for the site's menu, which appears after the page. */
const DRAWN_MS = 10_000;

type ReadAccount = (page: Page) => Promise<SiteAccount | undefined>;

/**
 * Builds a findAccount out of a way to open a page and a way to read it. It leaves the current
 * page, so loggedInAs calls it only when it may do so.
 */
const shownAfter =
  (open: (page: Page) => Promise<void>, read: ReadAccount): ReadAccount =>
  async (page) => {
    // An error while opening is passed on to the caller, unlike one while reading.
    await open(page);
    // A read that fails is treated like one that finds nothing, and is tried again, since the page
    // may still be drawing.
    return waitFor(() => read(page).catch(() => undefined), { ms: DRAWN_MS });
  };

/**
 * An empty handle means that no account is shown, so it must not become an account with an empty
 * name.
 */
async function readXAccount(page: Page): Promise<SiteAccount | undefined> {
  const { handle, id } = await readX(page);
  return handle ? { name: handle, id } : undefined;
}

/** Instagram and Threads share their accounts. The number of the one that is logged in stands in a cookie. */
const withNumber =
  (read: ReadAccount, host: string): ReadAccount =>
  async (page) => {
    // The account on the page decides. A cookie alone yields nothing, and an account without the
    // cookie is returned without a number.
    const account = await read(page);
    const cookies = await page.browserContext().cookies();
    const id = cookies.find(({ name, domain }) => name === 'ds_user_id' && domain.endsWith(host))?.value;
    return account && id ? { ...account, id } : account;
  };
/**
 * Called while the module loads, so withNumber, a const, has to stand above this line.
 */
const readInstagramAccount = withNumber(readInstagramName, 'instagram.com');
const readThreadsAccount = withNumber(readThreadsName, 'threads.com');

/** The feed also shows the address of the user's profile, a moment later. */
async function readWholeLinkedInAccount(page: Page): Promise<SiteAccount | undefined> {
  // Holding back an account without an id makes shownAfter keep polling until the id has appeared
  // too, instead of settling for the name.
  const account = await readLinkedInAccount(page);
  return account?.id ? account : undefined;
}

/**
 * The table that logged-in.ts works from. readAccount looks at the page as it is, while
 * findAccount opens another one first. An entry with isAccount tells loggedInAs that a name alone
 * is not the whole account, so it asks the site again for the id, at most once an hour.
 */
export const platformLogins: Record<LoginPlatform, PlatformLogin> = {
  twitter: {
    name: SITE_NAMES.x,
    hosts: ['x.com', 'twitter.com'],
    loginPage: 'https://x.com/i/flow/login',
    cookie: 'auth_token',
    loggedOutPaths: X,
    isLoggedInPage: (page) =>
      readPage(page, (dom) => {
        // The link has to be visible as well; being in the document is not enough.
        const profile = dom.find('a[data-testid="AppTabBar_Profile_Link"]');
        return profile !== null && dom.isVisible(profile);
      }),
    readAccount: readXAccount,
    findAccount: shownAfter((page) => load(page, xHome, 'twitter'), readXAccount),
  },
  instagram: {
    name: SITE_NAMES.instagram,
    hosts: ['instagram.com'],
    loginPage: 'https://www.instagram.com/accounts/login/',
    cookie: 'sessionid',
    loggedOutPaths: INSTAGRAM,
    // Has no sign of its own for a login: the page counts as logged in when an account can be read
    // from it.
    isLoggedInPage: async (page) => (await readInstagramAccount(page)) !== undefined,
    readAccount: readInstagramAccount,
    findAccount: shownAfter(openInstagram, readInstagramAccount),
  },
  facebook: {
    name: SITE_NAMES.facebook,
    hosts: ['facebook.com'],
    loginPage: 'https://www.facebook.com/login/',
    cookie: 'c_user',
    nameCookie: 'i_user',
    loggedOutPaths: FACEBOOK,
    // A feed next to a password field does not count, since the field shows that the page still
    // asks for a login.
    isLoggedInPage: (page) =>
      readPage(page, (dom) => dom.find('[role="feed"]') !== null && !dom.find('input[type="password"]')),
    readAccount: readFacebookAccount,
    findAccount: shownAfter((page) => load(page, facebookHome, 'facebook'), readFacebookAccount),
    isAccount: isNamed,
  },
  linkedin: {
    name: SITE_NAMES.linkedin,
    hosts: ['linkedin.com'],
    loginPage: 'https://www.linkedin.com/login',
    cookie: 'li_at',
    loggedOutPaths: LINKEDIN,
    // hasControl is a const defined below this table. That works because it is used when the
    // function is called, not while the table is built.
    isLoggedInPage: (page) => readPage(page, hasControl, 'linkedin.start-post'),
    readAccount: readLinkedInAccount,
    // Waits on the feed for an account with an id. If none comes, it reads the same page once more
    // and accepts a name without an id, which loggedInAs treats as incomplete.
    findAccount: async (page) =>
      (await shownAfter((page) => openLinkedIn(page, feedUrl), readWholeLinkedInAccount)(page)) ??
      readLinkedInAccount(page),
    isAccount: isPerson,
  },
  threads: {
    name: SITE_NAMES.threads,
    hosts: ['threads.com', 'threads.net'],
    loginPage: 'https://www.threads.com/login',
    cookie: 'sessionid',
    loggedOutPaths: THREADS,
    // Both tests are needed: a page that offers to create a post but also to log in counts as
    // logged out. The second read is skipped when the first finds nothing.
    isLoggedInPage: async (page) =>
      (await readPage(page, hasControl, 'threads.create')) &&
      !(await readPage(page, hasControl, 'threads.log-in')),
    readAccount: readThreadsAccount,
    findAccount: shownAfter((page) => load(page, threadsHome, 'threads'), readThreadsAccount),
  },
  reddit: {
    name: SITE_NAMES.reddit,
    hosts: ['reddit.com'],
    loginPage: 'https://www.reddit.com/login/',
    cookie: 'reddit_session',
    loggedOutPaths: ['/login'],
    isLoggedInPage: (page) => readPage(page, hasControl, 'reddit.user-menu'),
    readAccount,
    findAccount,
  },
};

/** Whether the page has a visible button, link or icon that says this. */
const hasControl = (dom: Dom, label: Label): boolean =>
  dom
    .findAll('button, a[href], [role="button"], svg')
    .some((control) => dom.says(control, label) === 'yes' && dom.isVisible(control));
