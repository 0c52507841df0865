// Chooses the agent's next search for people: one that the user pasted, or one for each job title that the
// ideal customer may have. A search that finds nobody is skipped until tomorrow, and a good one is read page
// after page.

import { isDailyLimit, material, readJsonObject } from '../../generation/generation.ts';
import type { LinkedinOutreachConfig, PeopleSearchOutcome } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { say } from '../common/common.ts';
import { icpText } from '../prospecting/prospecting.ts';
import type { Lead } from './leads.ts';
import type { OutreachWork } from './settings.ts';
import { changeState, loadState, type State, withFreshSearches } from './state.ts';

export interface PeopleSearchSource {
  base: string;
  /** The job title; empty for a pasted search. */
  label: string;
}

const MAX_TITLES = 8;
const LONGEST_TITLE = 40;
const MAX_STRIKES = 2;
const ENOUGH_RESEARCHED = 4;

const TITLES = `You turn an ideal-customer profile into searches for people on LinkedIn.
Give 4 to 8 short job titles, 1 to 3 words each, as these buyers write them below their own names: "founder", "head of finance", "studio owner".
Cover the range that the profile implies, from the most senior people to those who do the work themselves. No seniority word alone, no company names, no sentences.
Answer ONLY with JSON: {"titles": ["...", "..."]}`;

/** The next search and its next page; undefined when there is nothing to search for. */
export async function nextSearch(
  work: OutreachWork,
): Promise<(PeopleSearchSource & { page: number }) | undefined> {
  const { config, stateFile } = work;
  let titles = titleQueries(config, loadState(stateFile));
  if (titles.length === 0 && peopleSources(config, []).length === 0) titles = await constructTitles(work);
  const sources = peopleSources(config, titles);
  if (sources.length === 0) return undefined;
  let picked: PeopleSearchSource | undefined;
  const { peopleSearch } = changeState(stateFile, ({ peopleSearch: search }) => {
    const isOpen = ({ base }: PeopleSearchSource) =>
      !search.outcomes[base]?.weak && !search.outcomes[base]?.exhausted;
    if (!sources.some(isOpen)) search.outcomes = withFreshSearches(search.outcomes);
    const open = sources.filter(isOpen);
    picked = open[search.sourceOffset % open.length];
    search.sourceOffset = (search.sourceOffset + 1) % open.length;
    outcomeOf(search, picked.base);
  });
  return picked && { ...picked, page: peopleSearch.outcomes[picked.base].page };
}

/** Records how many people one page of a search showed. */
export function recordFound(work: OutreachWork, base: string, count: number): void {
  changeState(work.stateFile, ({ peopleSearch }) => {
    const outcome = outcomeOf(peopleSearch, base);
    peopleSearch.lastQueried = base;
    outcome.scraped += count;
    outcome.exhausted ||= count === 0;
    // After its last page, a search starts again from the first one on another day, when others may match.
    outcome.page = count === 0 ? 1 : outcome.page + 1;
  });
}

/** Skips a search for today if it twice in a row found nobody worth opening a profile. */
export function recordKept(work: OutreachWork, kept: Pick<Lead, 'topic'>[]): void {
  let isWeak = false;
  changeState(work.stateFile, ({ peopleSearch }) => {
    const { lastQueried: base } = peopleSearch;
    if (!base) return;
    peopleSearch.lastQueried = null;
    const outcome = outcomeOf(peopleSearch, base);
    outcome.strikes = kept.some(({ topic }) => topic === base) ? 0 : outcome.strikes + 1;
    isWeak = outcome.strikes >= MAX_STRIKES;
    outcome.weak ||= isWeak;
  });
  if (isWeak) {
    say(work, "That title search isn't surfacing your ICP — dropping it and rotating to another.");
  }
}

/** Skips a search for today if several profiles from it were opened and nobody fits. */
export function recordResearched(work: OutreachWork, base: string, isQualified: boolean): void {
  changeState(work.stateFile, ({ peopleSearch }) => {
    const outcome = outcomeOf(peopleSearch, base);
    outcome.researched++;
    if (isQualified) outcome.qualified++;
    outcome.weak ||= outcome.researched >= ENOUGH_RESEARCHED && outcome.qualified === 0;
  });
}

type Searching = Pick<
  LinkedinOutreachConfig,
  'peopleSearchUrls' | 'peopleSearchNetwork' | 'peopleSearchVerifiedOnly' | 'peopleSearchProfileLang'
>;

export function peopleSources(config: Searching, titles: string[]): PeopleSearchSource[] {
  const pasted = config.peopleSearchUrls.flatMap((url) => linkedin.normalizePeopleSearchUrl(url) ?? []);
  if (pasted.length > 0) return [...new Set(pasted)].map((base) => ({ base, label: '' }));
  return [...new Set(titles.map((title) => title.trim()).filter(Boolean))].map((title) => ({
    base: linkedin.buildPeopleSearchUrl({
      query: title,
      network: config.peopleSearchNetwork,
      verified: config.peopleSearchVerifiedOnly,
      profileLang: config.peopleSearchProfileLang,
    }),
    label: title,
  }));
}

function titleQueries({ icpProfile }: LinkedinOutreachConfig, { peopleSearch }: State): string[] {
  const chosen = (icpProfile?.linkedinTitleQueries ?? []).filter((title) => title.trim());
  return chosen.length > 0 ? chosen : (peopleSearch.titleQueries ?? []);
}

async function constructTitles(work: OutreachWork): Promise<string[]> {
  const { config, chat, stateFile } = work;
  if (!config.icpDescription && !config.icpProfile) return [];
  say(
    work,
    'No saved title searches yet — building LinkedIn job-title searches from your targeting profile...',
  );
  const titles = await chat(
    [
      { role: 'system', content: TITLES },
      { role: 'user', content: material(icpText(config)) },
    ],
    config,
  ).then(titlesIn, (error) => {
    if (isDailyLimit(error)) throw error;
    return [];
  });
  if (titles.length === 0) return [];
  changeState(stateFile, ({ peopleSearch }) => {
    peopleSearch.titleQueries = titles;
    peopleSearch.constructedAt = new Date().toISOString();
  });
  say(work, `Built ${titles.length} LinkedIn title searches: ${titles.join(', ')}.`);
  return titles;
}

export function titlesIn(answer: string): string[] {
  const titles = readJsonObject(answer)?.titles;
  const written = (Array.isArray(titles) ? titles : []).map((title) => String(title).trim().toLowerCase());
  const short = written.filter((title) => title && title.length <= LONGEST_TITLE);
  return [...new Set(short)].slice(0, MAX_TITLES);
}

function outcomeOf({ outcomes }: State['peopleSearch'], base: string): PeopleSearchOutcome {
  outcomes[base] ??= {
    page: 1,
    scraped: 0,
    researched: 0,
    qualified: 0,
    strikes: 0,
    weak: false,
    exhausted: false,
  };
  return outcomes[base];
}
