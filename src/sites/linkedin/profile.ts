// What a profile says about its person, and a company's page about the company. Page functions return lines
// of text; they are interpreted here.

import { setTimeout as pause } from 'node:timers/promises';
import type { Page } from 'puppeteer-core';
import type { Label } from '../labels.ts';
import { type Action, actOnPage, type Dom, readPage } from '../page-functions.ts';
import { siteUrl } from './addresses.ts';
import { assertPlace, visit } from './navigation.ts';
import { POST_TEXTS } from './results.ts';
import { openProfile, type ProfileActionState, readProfileActionState } from './top-card.ts';

/**
 * What readProfile returns: the text as profileIn has interpreted it, together with the state of
 * the controls on the card. Text that the page does not show comes back as an empty string, so
 * callers need not test for undefined.
 */
export interface LinkedInProfile extends ProfileActionState {
  profileUrl: string;
  name: string;
  headline: string;
  location: string;
  about: string;
  /** The title of the current job. */
  title: string;
  company: string;
  /** The address of the company's page; empty when there is none. */
  companyUrl: string;
  employmentType: string;
  tenure: string;
  roleDesc: string;
  /** The person's latest posts, newest first, as far as the profile shows them. */
  posts: string[];
}

/**
 * The url leads to the company's main page, although the other fields are read from its "about"
 * page.
 */
export interface LinkedInCompany {
  name: string;
  industry: string;
  size: string;
  url: string;
}

const MAX_SCROLLS = 6;
/**
 * The jobs are not looked for before the third scroll, so the page is moved at least this often
 * even if they are there at once.
 */
const MIN_SCROLLS = 3;
const MAX_POSTS = 3;

/**
 * Scrolls down until the jobs have been drawn, returns to the top, and then reads everything in
 * one go. The order matters: readProfileLines takes what is in the page at that moment, so a
 * section that has not been drawn by then ends up empty.
 */
export async function readProfile(page: Page, url: string): Promise<LinkedInProfile> {
  await openProfile(page, url);
  // Taken after opening, so this is where the browser ended up, which may differ from the url
  // passed in. It is also returned as profileUrl.
  const place = page.url();
  for (let scrolls = 1; scrolls <= MAX_SCROLLS; scrolls++) {
    await actOnPage(page, scrollOn);
    await pause(600 + Math.random() * 500);
    // A failed read counts as "not there yet" and costs one more scroll. After the sixth scroll
    // the profile is read with or without jobs.
    if (scrolls >= MIN_SCROLLS && (await readPage(page, hasExperience).catch(() => false))) break;
  }
  await actOnPage(page, scrollBack);
  await pause(400 + Math.random() * 400);
  // The selectors go in as an argument, because a function that runs in the page cannot reach the
  // constants of this module.
  const written = await readPage(page, readProfileLines, POST_TEXTS);
  // Comes after the text has been read, since it may open the menu on the card and press Escape.
  const state = await readProfileActionState(page);
  assertPlace(page, place);
  return { ...profileIn(written), profileUrl: place, ...state };
}

export async function readCompany(page: Page, slug: string): Promise<LinkedInCompany> {
  const url = `${siteUrl}company/${slug}/`;
  await visit(page, `${url}about/`);
  const { name, lines } = await readPage(page, (dom) => ({
    name: dom.textOf(dom.find('h1')),
    lines: dom.linesOf(dom.find('main') ?? document.body).split('\n'),
  }));
  return { ...companyIn(name, lines), url };
}

/** A company's name in its address, in lower case; undefined for any other address. */
export function companySlug(address: string): string | undefined {
  // The base lets a relative link such as "/company/acme/" count as one on the site.
  const url = URL.parse(address, siteUrl);
  // Accepts linkedin.com and its subdomains. The dot or the start of the name before it is needed
  // to turn away a host like "notlinkedin.com".
  if (!url || !/(^|\.)linkedin\.com$/.test(url.hostname)) return undefined;
  return /\/company\/([^/]+)/i.exec(url.pathname)?.[1].toLowerCase();
}

/**
 * Relies on the page putting each title on a line of its own with the value on the next. Empty
 * lines are dropped first, otherwise the line below a title could be a blank one.
 */
export function companyIn(name: string, written: string[]): Omit<LinkedInCompany, 'url'> {
  const lines = written.map((line) => line.trim()).filter(Boolean);
  const below = (title: RegExp) => {
    const place = lines.findIndex((line) => title.test(line));
    return place < 0 ? '' : (lines[place + 1] ?? '');
  };
  // Fallback for a page without a "Company size" title. It finds "1,001-5,000 employees" or
  // "10,001+ employees", with the number and the word on the same line.
  const employees = /\d[\d,]*(-\d[\d,]*)?\+? employees/i.exec(lines.join('\n'))?.[0] ?? '';
  return {
    name: name.slice(0, 120),
    industry: below(/^industry$/i).slice(0, 80),
    size: (below(/^company size$/i) || employees).slice(0, 60),
  };
}

/**
 * The raw text that readProfileLines brings out of the page and profileIn interprets. It is plain
 * data, so profileIn can be run without a browser.
 */
export interface ProfileLines {
  name: string;
  title: string;
  headline: string;
  location: string;
  about: string;
  main: string[];
  posts: string[];
  /** The lines of the first job. */
  job: string[];
  companyLinks: string[];
  /** The current company in the card at the top: its name and link. */
  current: { label: string; href: string } | null;
}

type Written = Omit<LinkedInProfile, keyof ProfileActionState | 'profileUrl'>;

export function profileIn(page: ProfileLines): Written {
  // Without a heading, the title of the tab serves: "Jane Doe | LinkedIn" becomes "Jane Doe".
  const name = page.name || page.title.replace(/\s*\|\s*linkedin\s*$/i, '').trim();
  // Drops a line that repeats the one directly before it, since the next steps go by position.
  // "Engineer", "Engineer", "Acme · Full-time" leaves the title first and the employer second.
  const job = page.job.filter((line, index) => line !== page.job[index - 1]);
  const [title = '', employer = ''] = job;
  // "Acme · Full-time" gives the company "Acme" and the type "Full-time". Without a dot, the type
  // stays empty.
  const [company = '', employmentType = ''] = employer.split('·').map((part) => part.trim());
  // Finds a line like "Jan 2020 - Present · 4 yrs 2 mos", of which the tenure below keeps the part
  // after the last dot, "4 yrs 2 mos".
  const duration = job.find((line) => line.includes('·') && /\b(yrs?|mos?)\b/i.test(line)) ?? '';
  const { label = '', href = '' } = page.current ?? {};
  // The order is the preference: links of the first job, then those of the whole section, then the
  // one in the top card. Links without a company name in them are skipped.
  const slug = [...page.companyLinks, href].map(companySlug).find(Boolean);
  return {
    name,
    headline: page.headline || headlineBelow(name, page.main),
    location: page.location,
    about: page.about.slice(0, 1200),
    title,
    employmentType,
    company:
      company ||
      label
        .replace(/^current company:\s*/i, '')
        .replace(/\. Click.*$/, '')
        .slice(0, 120),
    companyUrl: slug ? `${siteUrl}company/${slug}/` : '',
    posts: [...new Set(page.posts)].slice(0, MAX_POSTS).map((post) => post.slice(0, 500)),
    tenure: duration.split('·').at(-1)?.trim() ?? '',
    roleDesc: (job.slice(2).find((line) => line.length > 40 && !line.includes('·')) ?? '').slice(0, 400),
  };
}

/**
 * Matches whole lines that can stand between name and headline, such as "·", "· 2nd", "3rd+" or
 * "Message". A headline that merely contains one of these words is not matched.
 */
const CONTROLS = /^([•·]|[•·]?\s*(1st|2nd|3rd)\+?|contact info|message|connect|follow|pending)$/i;

/**
 * Takes the first line after the name that is no control: "Jane Doe", "· 2nd", "Engineer at Acme"
 * gives the last one. The name has to fill its line exactly, otherwise the result is empty.
 */
function headlineBelow(name: string, lines: string[]): string {
  const place = lines.indexOf(name);
  return place < 0 ? '' : (lines.slice(place + 1).find((line) => !CONTROLS.test(line)) ?? '');
}

/**
 * Less than a full window, so that neighbouring views overlap: 850 pixels in a window 1000 high.
 */
const scrollOn: Action<[], void> = { run: () => scrollBy(0, Math.round(innerHeight * 0.85)) };
const scrollBack: Action<[], void> = { run: () => scrollTo(0, 0) };

/** Whether the jobs are shown. Their heading appears long before them. */
function hasExperience(dom: Dom): boolean {
  const section = dom
    .findAll('section')
    .find((one) => dom.says(dom.find('h2', one) ?? '', 'linkedin.experience') === 'yes');
  if (!section) return false;
  return (
    dom.find('a[href*="/company/"]', section) !== null ||
    dom.findAll('li', section).some((item) => dom.textOf(item).length > 10)
  );
}

function readProfileLines(dom: Dom, postTexts: string): ProfileLines {
  const linesOf = (element: Element | null | undefined) =>
    dom
      .linesOf(element)
      .split('\n')
      .map((line) => line.trim())
      .filter(Boolean);
  // Finds a section by what its h2 says. A section without an h2 is compared as empty text.
  const section = (title: Label) =>
    dom.findAll('section').find((one) => dom.says(dom.find('h2', one) ?? '', title) === 'yes');
  const activity = section('linkedin.activity');
  const experience = section('linkedin.experience');
  const about = section('linkedin.about');
  // Only the first list item is taken as the job; undefined when there is no such section or no
  // item in it.
  const [job] = experience ? dom.findAll('li', experience) : [];
  const hrefs = (root: HTMLElement | undefined) =>
    root ? (dom.findAll('a[href*="/company/"]', root) as HTMLAnchorElement[]).map(({ href }) => href) : [];
  const labelled = dom.findAll('a[aria-label][href*="/company/"]') as HTMLAnchorElement[];
  const current = labelled.find((link) => dom.says(link, 'linkedin.current-company') === 'yes');
  return {
    name: dom.textOf(dom.find('h1')),
    title: document.title,
    headline: dom.textOf(dom.find('.text-body-medium.break-words, [data-generated-suggestion-target]')),
    location: dom.textOf(dom.find('.text-body-small.inline.t-black--light.break-words')),
    about: about ? dom.allText(about, 'h2') : '',
    main: linesOf(dom.find('main')),
    posts: activity ? dom.findAll(postTexts, activity).map(dom.textOf).filter(Boolean) : [],
    job: linesOf(job),
    companyLinks: [...hrefs(job), ...hrefs(experience)],
    current: current ? { label: current.ariaLabel ?? '', href: current.href } : null,
  };
}
