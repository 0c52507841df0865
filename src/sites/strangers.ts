// Sites show some pages to everybody. Users whose login has expired can see them too, but cannot write.

import type { Page } from 'puppeteer-core';
import { type Dom, readPage } from './page-functions.ts';

/** Whether the page offers a login. Links inside `byPeople` (texts that people wrote) do not count. */
export const offersLogin = (page: Page, byPeople: string): Promise<boolean> =>
  readPage(page, hasLogin, byPeople);

function hasLogin(dom: Dom, byPeople: string): boolean {
  const isLogin = (path: string) => /^\/(i\/flow\/)?login(\/|$)/.test(path);
  const links = dom.findAll('a[href]') as HTMLAnchorElement[];
  return (
    isLogin(location.pathname) ||
    links.some(
      (link) =>
        link.host === location.host &&
        isLogin(link.pathname) &&
        dom.isVisible(link) &&
        !link.closest(byPeople),
    )
  );
}
