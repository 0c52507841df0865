// Finds the address of a post that a search shows without one. The post's menu has an item that copies it.
// The page's call to the clipboard is intercepted, so that the user's clipboard does not change.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { waitFor } from '../polling.ts';
import { POST_URN, permalink, postUrl } from './addresses.ts';
import { type LinkedInSearchPost, POST_ROWS, POST_TEXTS, scrollDown } from './results.ts';

const MAX_STEPS = 8;
const STEP = 700;
const NEEDLE = 40;

type Found = { state: 'missing' | 'no-menu' | 'menu-open' } | { state: 'named'; urn: string };

/**
 * Starts on the page of the search, and may end on that of the post. Resolves to undefined when no address
 * was found.
 */
export async function resolvePermalink(
  page: Page,
  { text, authorSlug }: Pick<LinkedInSearchPost, 'text' | 'authorSlug'>,
): Promise<string | undefined> {
  await actOnPage(page, scrollToTop);
  await pause(800);
  const found = await findRow(page, text.slice(0, NEEDLE).trim(), authorSlug);
  if (found.state === 'named') return permalink(postUrl(found.urn));
  if (found.state !== 'menu-open') return undefined;
  await pause(1200);
  await actOnPage(page, listenForCopies, NOTICES);
  try {
    if (!(await actOnPage(page, clickCopyLink))) return undefined;
    const copied = await waitFor(
      async () => (await readPage(page, readCopied, NOTICES)).map(permalink).find(Boolean),
      {
        ms: 2000,
        everyMs: 400,
      },
    );
    return copied ?? (await followNotice(page));
  } finally {
    await actOnPage(page, stopListening).catch(() => {});
  }
}

async function findRow(page: Page, needle: string, slug: string): Promise<Found> {
  for (let step = 0; step < MAX_STEPS; step++) {
    const wanted = { needle, slug, postUrn: POST_URN, rows: POST_ROWS, texts: POST_TEXTS };
    const found = await actOnPage(page, openMenu, wanted);
    if (found.state !== 'missing') return found;
    await actOnPage(page, scrollDown, STEP);
    await pause(900);
  }
  return { state: 'missing' };
}

/** Follows the link in the notice that the address was copied. */
async function followNotice(page: Page): Promise<string | undefined> {
  const before = page.url();
  if (!(await actOnPage(page, clickViewPost, NOTICES))) return undefined;
  return waitFor(async () => (page.url() === before ? undefined : permalink(page.url())), {
    ms: 6000,
    everyMs: 500,
  });
}

const scrollToTop: Action<[], void> = { run: () => scrollTo(0, 0) };

/** Opens the post's menu. Reposts begin with the same words, so the author must match as well. */
const openMenu: Action<
  [wanted: { needle: string; slug: string; postUrn: string; rows: string; texts: string }],
  Found
> = {
  run(dom, { needle, slug, postUrn, rows, texts }) {
    const outermost = dom.findAll(rows).filter((row) => !row.parentElement?.closest(rows));
    const row = outermost.find((row) => {
      const text = dom.textOf(dom.find(texts, row));
      const person = dom.find('a[href*="/in/"]', row)?.getAttribute('href') ?? '';
      const author = /\/in\/([^/?#]+)/.exec(person)?.[1] ?? '';
      return text.includes(needle) && (!slug || author.toLowerCase() === slug.toLowerCase());
    });
    if (!row) return { state: 'missing' };
    const marks = [row, ...dom.findAll('*', row)].flatMap((element) =>
      [...element.attributes].filter(({ name }) => name.startsWith('data-')).map(({ value }) => value),
    );
    const urn = marks.map((value) => new RegExp(postUrn).exec(value)?.[0]).find(Boolean);
    if (urn) return { state: 'named', urn };
    const menu = dom
      .findAll('button', row)
      .find((button) => dom.says(button, 'linkedin.post-menu') === 'yes');
    if (!menu) return { state: 'no-menu' };
    menu.scrollIntoView({ block: 'center', behavior: 'instant' });
    menu.click();
    return { state: 'menu-open' };
  },
};

/** The listener for copied links, stored on the page's `window`. */
interface Listening {
  tarvoCopied?: {
    links: string[];
    /** Notices about earlier posts. */
    oldNotices: Set<Element>;
    stop(): void;
  };
}

const NOTICES = '[role="alert"], [role="status"], .artdeco-toast-item, [data-testid*="toast" i]';

const listenForCopies: Action<[notices: string], void> = {
  run(dom, notices) {
    const links: string[] = [];
    const { clipboard } = navigator;
    clipboard.writeText = async (text) => void links.push(text);
    clipboard.write = async (items) => {
      for (const item of items) links.push(await (await item.getType('text/plain')).text());
    };
    const hear = (event: ClipboardEvent) => {
      const field = document.activeElement as HTMLTextAreaElement | null;
      links.push(event.clipboardData?.getData('text/plain') || field?.value || String(getSelection()));
      event.preventDefault();
    };
    addEventListener('copy', hear);
    (window as Listening).tarvoCopied = {
      links,
      oldNotices: new Set(dom.findAll(notices)),
      stop() {
        // Removes our replacements, so that the browser's own functions are used again.
        Reflect.deleteProperty(clipboard, 'writeText');
        Reflect.deleteProperty(clipboard, 'write');
        removeEventListener('copy', hear);
      },
    };
  },
};

const stopListening: Action<[], void> = {
  run() {
    (window as Listening).tarvoCopied?.stop();
    delete (window as Listening).tarvoCopied;
  },
};

const clickCopyLink: Action<[], boolean> = {
  run(dom) {
    const longest = 60;
    const items = dom.findAll('div, span, li, button, [role="button"], [role="menuitem"]').filter(
      (element) =>
        // Skip long elements first, since computing the visible text is slow.
        (element.textContent ?? '').length < longest && dom.says(element, 'linkedin.copy-link') === 'yes',
    );
    const size = (element: Element) => element.querySelectorAll('*').length;
    const [item] = items.toSorted((one, other) => size(one) - size(other));
    const control = item?.closest<HTMLElement>('[role="button"], button, [role="menuitem"], li') ?? item;
    control?.click();
    return control !== undefined;
  },
};

/** The links in the notice about copying, and in what the page wanted to copy. */
function readCopied(dom: Dom, selector: string): string[] {
  const { links = [], oldNotices } = (window as Listening).tarvoCopied ?? {};
  const shown = dom
    .findAll(selector)
    .filter((notice) => !oldNotices?.has(notice) && dom.says(notice, 'linkedin.copied') === 'yes')
    .flatMap((notice) => dom.findAll('a[href]', notice) as HTMLAnchorElement[]);
  return [...shown.map(({ href }) => href), ...links];
}

const clickViewPost: Action<[notices: string], boolean> = {
  run(dom, selector) {
    const { oldNotices } = (window as Listening).tarvoCopied ?? {};
    const label = dom
      .findAll(selector)
      .filter((notice) => !oldNotices?.has(notice) && dom.says(notice, 'linkedin.copied') === 'yes')
      .flatMap((notice) => dom.findAll('a, button, [role="button"], span', notice))
      .find((element) => dom.says(element, 'linkedin.view-post') === 'yes');
    const control = label?.closest<HTMLElement>('a, button, [role="button"]') ?? label;
    control?.click();
    return control !== undefined;
  },
};
