// Searches for new people. The account may load few pages, so only one source is searched at a time, and
// people are filtered by what the list shows before a profile is opened.

import { several } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { hasSecurityThreat, reportBlocked, say } from '../common/common.ts';
import { createFilter, rests, skipSourceForNow } from '../prospecting/prospecting.ts';
import { findByTopic, findInPost } from './discussions.ts';
import { engagedLeads, isNew, isOwn, type Lead, leadsFrom } from './leads.ts';
import { nextSearch, recordFound, recordKept } from './people-searches.ts';
import type { OutreachWork } from './settings.ts';
import { shortlist } from './shortlist.ts';
import { changeState, loadState, type State } from './state.ts';

const ENOUGH = 16;
/** Further pages to read when everybody on a search page is known. */
const MAX_FURTHER_PAGES = 2;
const MAX_KEPT = 12;

/** One way to find people. Resolves to undefined if the settings contain nothing to search for. */
type Source = (work: OutreachWork) => Promise<Lead[] | undefined>;

const SOURCES: Record<string, Source> = {
  async people(work) {
    const search = await nextSearch(work);
    if (!search) return undefined;
    const { base, label, page: first } = search;
    const leads: Lead[] = [];
    for (let page = first; page <= first + MAX_FURTHER_PAGES; page++) {
      say(work, `Searching LinkedIn people${label && ` for “${label}”`}, page ${page}...`);
      const url = linkedin.peopleUrlWithPage(base, page);
      const people = await linkedin.searchPeople(work.page, url);
      recordFound(work, base, people.length);
      say(
        work,
        people.length === 0
          ? 'No more results on that search, rotating to the next one.'
          : `Found ${counted(people.length)} to look into.`,
      );
      leads.push(
        ...leadsFrom(people, { sourceType: 'search', sourceRole: 'search', sourceUrl: url, topic: base }),
      );
      if (people.length === 0 || leads.some((lead) => isOfUse(work, lead)) || work.config.shouldStop?.())
        break;
    }
    return leads;
  },

  async topics(work) {
    const keyword = next(work, 'keywordOffset', work.config.keywords.filter(Boolean));
    if (keyword === undefined) return undefined;
    const leads = await findByTopic(work, keyword);
    restIfSpent(work, keyword, leads);
    return leads;
  },

  async posts(work) {
    const posts = work.config.postUrls.flatMap((url) => linkedin.canonicalPostUrl(url) ?? []);
    const url = next(work, 'postOffset', posts);
    if (url === undefined) return undefined;
    const leads = await findInPost(work, url);
    restIfSpent(work, url, leads);
    return leads;
  },

  async connections(work) {
    const { stateFile, page } = work;
    say(work, 'Reviewing existing LinkedIn connections...');
    const { people, start, nextOffset } = await linkedin.readConnections(
      page,
      loadState(stateFile).connectionOffset,
    );
    changeState(stateFile, (state) => {
      state.connectionOffset = nextOffset;
    });
    if (people.length > 0) {
      const end = nextOffset === 0 ? ' (end of the list, starting over next time)' : '';
      say(work, `Reading connections ${start + 1}-${start + people.length}${end}.`);
    }
    const leads = people.flatMap((person) =>
      leadsFrom([person], { sourceType: 'connections', sourceUrl: person.profileUrl }),
    );
    if (nextOffset === 0) restIfSpent(work, 'connections', leads);
    return leads;
  },
};

/** True for new people whom the agent can write to. */
function isOfUse(work: OutreachWork, lead: Lead): boolean {
  return isNew(work, lead) && !isOutOfReach(work, lead);
}

const isOutOfReach = ({ config }: OutreachWork, { degree }: Lead) =>
  !config.linkedinPremium && degree !== undefined && degree !== '1st';

/**
 * Skips a source for a while if it only showed people whom the agent cannot write to. If it showed nobody,
 * the page may have failed.
 */
function restIfSpent(work: OutreachWork, source: string, leads: Lead[]): void {
  if (leads.length > 0 && !leads.some((lead) => isOfUse(work, lead))) skipSourceForNow(work, source);
}

/** New people, the most promising first. */
export async function discoverCandidates(work: OutreachWork): Promise<Lead[]> {
  const { config } = work;
  const warm = config.explicitSourceRun ? [] : engagedLeads(work);
  if (warm.length > 0) {
    say(
      work,
      `Found ${several(warm.length, 'warm LinkedIn prospect')} from posts your comment agents engaged with. Prioritizing ${warm.length === 1 ? 'this profile' : 'these profiles'} before cold discovery.`,
    );
  }
  const found = [...warm];
  const chosen = config.discoverySources.filter(Boolean);
  const sources = (chosen.length > 0 ? chosen : ['topics']).filter((source) => !rests(work, source));
  if (found.length < ENOUGH) {
    const first = sources.indexOf(next(work, 'sourceOffset', sources) ?? '');
    for (const source of [...sources.slice(first), ...sources.slice(0, first)]) {
      if (config.shouldStop?.()) break;
      const leads = await SOURCES[source]?.(work);
      if (!leads) continue;
      found.push(...leads);
      if (leads.some((lead) => isOfUse(work, lead))) break;
    }
  }
  const kept = await shortlist(work, screened(work, found));
  recordKept(work, kept);
  return kept.toSorted((one, other) => warmth(other) - warmth(one));
}

const warmth = ({ sourceType }: Lead) => Number(sourceType === 'engaged');

/** The people whom the agent may write to, does not know, and can reach. */
function screened(work: OutreachWork, found: Lead[]): Lead[] {
  const { config } = work;
  const filter = createFilter(work, {
    own: linkedin.plainSlug(config.linkedinHandle),
    isPerson: Boolean,
    isSuppressed: (key) => config.suppressedProfiles.includes(key),
  });
  let strangers = 0;
  const kept = found.filter((lead) => {
    const written = `${lead.name}\n${lead.headline}\n${lead.hook}`;
    if (isOwn(lead, config.linkedinHandle) || hasSecurityThreat(written)) {
      return false;
    }
    if (!filter.accept(lead.key)) return false;
    const isStranger = isOutOfReach(work, lead);
    if (isStranger) strangers++;
    return !isStranger;
  });
  if (filter.suppressed() > 0) {
    say(work, `Skipped ${counted(filter.suppressed())} on your suppression list.`);
  }
  if (strangers > 0) {
    // If nobody is left, this line is also shown as the result of the run, since it names a setting that the
    // user can change.
    const tell = kept.length === 0 ? reportBlocked : say;
    tell(
      work,
      `Passed over ${counted(strangers)} you aren't connected to. Without LinkedIn Premium the agent can only message existing connections, so opening their profiles would spend the page budget for nothing. Turn Premium on in this agent's setup to reach them.`,
    );
  }
  return kept.slice(0, MAX_KEPT);
}

const counted = (count: number) => `${count} ${count === 1 ? 'person' : 'people'}`;

type Offset = 'sourceOffset' | 'keywordOffset' | 'postOffset';

/**
 * The next item of a list that is not skipped at the moment, another one for each run; undefined if there is
 * none.
 */
function next(work: OutreachWork, offset: Offset, all: string[]): string | undefined {
  const list = all.filter((one) => !rests(work, one));
  if (list.length === 0) return undefined;
  let place = 0;
  changeState(work.stateFile, (state: State) => {
    place = state[offset] % list.length;
    state[offset] = (place + 1) % list.length;
  });
  return list[place];
}
