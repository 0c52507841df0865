// Returns a page in which some methods are replaced, for code that uses it like any other page.

import type { Page } from 'puppeteer-core';

export function pageWith<Own extends Partial<Page>>(page: Page, own: Own): Page & Own {
  return new Proxy(page, {
    get(_, name) {
      if (Object.hasOwn(own, name)) return own[name as keyof Own];
      const value: unknown = Reflect.get(page, name, page);
      return typeof value === 'function' ? value.bind(page) : value;
    },
  }) as Page & Own;
}
