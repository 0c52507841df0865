// What a subreddit requires from posts: its rules, its flairs, and the hints on its submit page.

import type { Page } from 'puppeteer-core';
import type { FlairOption, SubredditResearch } from '../../shared/shared.ts';
import type { Answer } from '../labels.ts';
import { type Dom, readPage } from '../page-functions.ts';
import { subredditUrl } from './addresses.ts';
import { readData, visit } from './navigation.ts';
import { scrapeSubredditRules } from './post.ts';

const MAX_RULES = 30;
const MAX_SITE_RULES = 20;
const MAX_FLAIRS = 40;
const MAX_HINTS = 20;
/** Selectors of the title field, one for each version of the post editor. */
export const TITLE_FIELDS = [
  'textarea[name="title"]',
  'input[name="title"]',
  'textarea[aria-label*="title" i]',
  'input[aria-label*="title" i]',
];
const SITE_RULE = 'Reddit site rule: ';

export interface RulesReading {
  /** The rules could be read. The list may still be empty. */
  loaded: boolean;
  rules: string[];
  /** The rules for all of Reddit. */
  siteRules: string[];
}

export interface SubmitPageReading {
  flairRequired: boolean;
  flairs: FlairOption[];
  /** Lines about links, and about what a post must contain. */
  submissionHints: string[];
}

/** Opens the page on which posts are written. */
export const openSubmitPage = (page: Page, subreddit: string): Promise<void> =>
  visit(page, `${subredditUrl(subreddit)}submit/?type=TEXT`, TITLE_FIELDS.join(', '));

/** Looks for the rules in three places, the most complete one first. Never throws. */
export async function scrapeRules(
  page: Page,
  subreddit: string,
): Promise<RulesReading & Pick<SubredditResearch, 'rulesSource'>> {
  const place = subredditUrl(subreddit);
  try {
    await visit(page, `${place}about/rules.json?raw_json=1`);
    const reading = parseRulesPayload(await readPage(page, () => document.body.textContent ?? ''));
    if (reading.loaded) return { ...reading, rulesSource: 'rules_api' };
  } catch {
    // If one place fails, the next one may still have the rules.
  }
  const pages = [
    { url: `${place}about/rules/`, rulesSource: 'rules_page' },
    { url: place, rulesSource: 'sidebar' },
  ] as const;
  for (const { url, rulesSource } of pages) {
    const rules = await visit(page, url).then(
      () => scrapeSubredditRules(page),
      () => [],
    );
    if (rules.length > 0) return { loaded: true, rules, siteRules: [], rulesSource };
  }
  return { loaded: false, rules: [], siteRules: [], rulesSource: 'unavailable' };
}

/** The rules, without leaving the page. Undefined if they cannot be read. Never throws. */
export async function readRules(page: Page, subreddit: string): Promise<string[] | undefined> {
  const { pathname } = new URL(subredditUrl(subreddit));
  const data = await readData(page, `${pathname}about/rules`);
  const { loaded, rules } = parseRulesPayload(JSON.stringify(data ?? null));
  if (loaded) return rules;
  const shown = await scrapeSubredditRules(page);
  return shown.length > 0 ? shown : undefined;
}

/** An empty list is a valid result: the subreddit has no rules of its own. */
export function parseRulesPayload(text: string): RulesReading {
  const payload = parse(text);
  if (!Array.isArray(payload?.rules)) return { loaded: false, rules: [], siteRules: [] };
  const rules = payload.rules.slice(0, MAX_RULES).map((rule) => {
    const { short_name: name, description } = (rule ?? {}) as Record<string, unknown>;
    return `${textOf(name).trim()}: ${textOf(description).replace(/\s+/g, ' ').trim()}`;
  });
  const siteRules = Array.isArray(payload.site_rules) ? payload.site_rules : [];
  return {
    loaded: true,
    rules: rules.filter(({ length }) => length >= 8 && length <= 1600),
    siteRules: siteRules
      .slice(0, MAX_SITE_RULES)
      .map((rule) => textOf(rule).trim())
      .filter(Boolean)
      .map((rule) => SITE_RULE + rule),
  };
}

function parse(text: string): { rules?: unknown; site_rules?: unknown } | null | undefined {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

/** Reads the hints on the page on which posts are written. */
export async function scrapeSubmitPage(page: Page, subreddit: string): Promise<SubmitPageReading> {
  await openSubmitPage(page, subreddit);
  const { text, flairs, needsFlair } = await readPage(page, readSubmitPage);
  const lines = text.split(/\n+/).map((line) => line.replace(/\s+/g, ' ').trim());
  const names = new Set<string>();
  const offered = flairs.filter(({ name }) => {
    const isFlair = name !== '' && name.length <= 80 && !names.has(name);
    names.add(name);
    return isFlair;
  });
  return {
    // One flair too many hurts nobody, while a post without a required one is refused.
    flairRequired: needsFlair === 'yes' || (needsFlair === 'unknown' && offered.length > 0),
    flairs: offered.slice(0, MAX_FLAIRS),
    submissionHints: lines.filter((line) => line.length <= 500 && HINT.test(line)).slice(0, MAX_HINTS),
  };
}

const HINT = /\b(url|link|website|required format|must include|what it does|who it helps)\b/i;

function readSubmitPage(dom: Dom): { text: string; flairs: FlairOption[]; needsFlair: Answer } {
  const hosts = dom.findAll('*').filter(({ shadowRoot }) => shadowRoot !== null);
  const hidden = hosts.flatMap(({ shadowRoot }) => [...(shadowRoot?.children ?? [])]);
  const candidates = dom.findAll(
    '[data-testid*="flair"], faceplate-tracker[noun*="flair"], [role="option"][data-flair-id], label[for*="flair"]',
  );
  const text = [document.body, ...hidden.filter((part) => !part.matches('style, link'))]
    .map(dom.linesOf)
    .join('\n');
  const flairs = candidates.map((flair) => ({
    id: flair.getAttribute('data-flair-id') ?? flair.getAttribute('value') ?? '',
    name: dom.textOf(flair),
  }));
  /** Buttons around the flairs have no id. */
  const isFlair = ({ id, name }: FlairOption) => {
    const isControl = dom.says(name, 'reddit.control');
    return isControl === 'no' || (isControl === 'unknown' && id !== '');
  };
  return { text, flairs: flairs.filter(isFlair), needsFlair: dom.says(text, 'reddit.needs-flair') };
}
