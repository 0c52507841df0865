// The posts of a conversation or a profile, as the page shows them.

import type { Page } from 'puppeteer-core';
import { type Notices, type PageRead, type PostRow, pageRead } from '../own-posts/rows.ts';
import { type Dom, readPage } from '../page-functions.ts';

const NOTICES: Notices = {
  unavailable:
    /sorry, this page isn.t available|post isn.t available|post is not available|this post has been deleted/i,
  locked: /replies (are )?(turned off|limited)/i,
  rateLimited: /try again later|rate limit/i,
};

export async function readThreadsRows(page: Page): Promise<PageRead> {
  const { rows, siteText } = await readPage(page, readRows);
  return pageRead(rows, siteText, NOTICES);
}

/** Reads the posts. Class names are of no use here, so a post is the element around a link to its author. */
function readRows(dom: Dom): { rows: PostRow[]; siteText: string } {
  const authorLink = 'a[href^="/@"]:not([href*="/post/"])';
  const seen = new Set<string>();
  const rows: PostRow[] = [];
  let siteText = dom.allText(undefined, '[contenteditable]');
  for (const time of dom.findAll('time')) {
    const link = time.closest<HTMLAnchorElement>('a[href*="/post/"]');
    const href = link?.getAttribute('href') ?? '';
    if (!link || seen.has(href)) continue;
    seen.add(href);
    let box = link.closest<HTMLElement>('[data-pressable-container="true"]') ?? link.parentElement;
    for (let steps = 0; steps < 10 && box && !dom.find(authorLink, box); steps++) box = box.parentElement;
    const whole = dom.linesOf(box);
    const words = box
      ? dom.findAll('[dir="auto"]', box).filter((element) => !element.closest('a, button, [role="button"]'))
      : [];
    const outermost = words.filter((element) => !words.some((o) => o !== element && o.contains(element)));
    const context = outermost.reduce((rest, element) => rest.replace(dom.linesOf(element), ''), whole);
    const answers = context.split('\n').find((line) => dom.says(line, 'threads.replying-to') === 'yes');
    // The name can stand on the next line.
    const answered = answers && /@([\w.]+)/.exec(context.slice(context.indexOf(answers)));
    rows.push({
      url: link.href,
      author: box ? (dom.find(authorLink, box)?.getAttribute('href')?.split('/')[1].slice(1) ?? null) : null,
      text: outermost.map(dom.linesOf).join('\n') || whole,
      datetime: time.getAttribute('datetime'),
      replyingTo: answered ? [answered[1]] : null,
      promoted: false,
    });
    // Words that people wrote are not a notice of the site.
    if (box) siteText = siteText.replace(dom.allText(box, '[contenteditable]'), ' ');
  }
  return { rows, siteText };
}
