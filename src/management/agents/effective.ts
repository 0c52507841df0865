// What an agent really does: which of its settings have an effect, and the defaults for missing ones.

import {
  type Agent,
  draftsCap,
  instagramDiscoveryTermsSource,
  isDmKey,
  linkedinSources,
  REVIEW_ONLY_PLATFORMS,
  readsSetting,
  resolveInstagramDiscoveryTerms,
  runMode,
  several,
  watchedSite,
} from '../../shared/shared.ts';
import type { Store } from '../../store/store.ts';
import {
  dailyLimitField,
  guideTo,
  kindOf,
  perCycleField,
  toneField,
  valueInRun,
  writesToPeople,
} from './guide.ts';

/**
 * Only the account-wide defaults are needed, so callers can pass the whole store or anything else
 * with this one method.
 */
export type Defaults = Pick<Store, 'loadDefaults'>;

/**
 * Tells programs that the terms come from the generated profile and not from a setting of the
 * user.
 */
const GENERATED = 'icpProfile.searchKeywords (generated fallback)';

/**
 * Reports lists as empty when this kind of agent does not use them, even if values are stored.
 * Audience, scope and globalSearch are left out altogether for kinds to which they do not apply.
 */
export function effectiveTargeting(agent: Agent) {
  const kind = kindOf(agent);
  // The check comes before the value: a stored list that runs do not read must not look as if it
  // had an effect.
  const read = (name: 'threadUrls' | 'peopleSearchUrls' | 'discoverySources'): string[] =>
    (readsSetting(agent, name) && agent[name]) || [];
  return {
    ...searchTerms(agent),
    meaning: guideTo(agent).meaning,
    communities:
      (kind.startsWith('reddit') ? agent.subreddits : kind === 'facebook' ? agent.facebookGroups : []) ?? [],
    threadUrls: read('threadUrls'),
    ...peopleSearches(agent),
    peopleSearchUrls: read('peopleSearchUrls'),
    discoverySources: kind === 'linkedin-outreach' ? linkedinSources(agent) : read('discoverySources'),
    ...(writesToPeople(kind) && { audience: agent.icpDescription || '' }),
    ...(/^reddit(-reply)?$/.test(kind) && {
      globalSearch: agent.useGlobalSearch === true,
      scope:
        agent.useGlobalSearch === true
          ? 'Configured subreddits plus the Reddit home feed and all-Reddit keyword search.'
          : 'Configured subreddits only.',
    }),
  };
}

/**
 * Returns the terms together with the name of the setting they came from, so that a program can
 * see which one to change.
 */
function searchTerms(agent: Agent): { searchTerms: string[]; source: string } {
  if (agent.platform === 'instagram-dm') {
    // Instagram has three possible sources, and their order is decided by the shared helpers. The
    // last label covers an agent for which none of them has terms.
    const source = instagramDiscoveryTermsSource(agent);
    return {
      searchTerms: resolveInstagramDiscoveryTerms(agent),
      source:
        source === 'icpProfile.searchKeywords'
          ? GENERATED
          : source || 'instagramDiscoveryTerms (no configured terms)',
    };
  }
  const { primary: usual } = guideTo(agent);
  // Only a missing topics list makes a Reddit post agent fall back to keywords. An empty array is
  // truthy, so topics then stays the source, with no terms.
  const primary = agent.platform === 'reddit-post' && !agent.topics ? 'keywords' : usual;
  const own = agent[primary] ?? [];
  // The generated phrases replace an empty list and are never mixed with the user's own. With
  // dmKeywords ['crm'] and five generated phrases, the result is just ['crm'].
  return agent.platform === 'twitter-dm' && own.length === 0
    ? { searchTerms: agent.icpProfile?.searchKeywords ?? [], source: GENERATED }
    : { searchTerms: own, source: primary };
}

/**
 * Bio searches exist only for X DM agents. Other kinds get an empty list and a null source,
 * whatever is stored.
 */
function peopleSearches({ platform, peopleSearchQueries: own = [], icpProfile }: Agent) {
  const generated = icpProfile?.peopleSearchQueries ?? [];
  // The user's list wins as a whole: with one own query and four generated ones, only the own one
  // is reported. The null source also covers an agent with neither.
  const [queries, source] =
    platform !== 'twitter-dm' || own.length + generated.length === 0
      ? [[], null]
      : own.length > 0
        ? [own, 'peopleSearchQueries']
        : [generated, 'icpProfile.peopleSearchQueries (generated fallback)'];
  return { peopleSearchQueries: queries, peopleSearchSource: source };
}

/** What the agent searches for or writes about, as shown in the list of agents. */
export const effectiveSearchTerms = (agent: Agent): string[] => searchTerms(agent).searchTerms;

/**
 * First finds which settings hold tone and limits for this kind, then asks valueInRun for the
 * values, so both the field name and its value are reported. A value is null where runs do not
 * read the setting. The cadence falls back to 4 hours only when none is stored, and is null for
 * e-mail. Review-only platforms report manual even if the stored mode says otherwise.
 */
export function effectiveBehavior(defaults: Defaults, agent: Agent) {
  const kind = kindOf(agent);
  const tone = toneField(kind);
  const daily = dailyLimitField(kind);
  const perCycle = perCycleField(kind);
  return {
    purpose: guideTo(agent).purpose,
    targeting: effectiveTargeting(agent),
    style: { toneField: tone, tone: valueInRun(agent, tone) },
    limits: {
      dailyLimitField: daily,
      dailyLimit: valueInRun(agent, daily),
      perCycleField: perCycle ?? null,
      perCycle: perCycle ? valueInRun(agent, perCycle) : null,
      cadenceHours: kind === 'email-outreach' ? null : (agent.postFreqHrs ?? 4),
      automationSchedule: agent.automationSchedule ?? null,
      approvalMode: REVIEW_ONLY_PLATFORMS.has(kind)
        ? 'manual (this platform is always review-first)'
        : runMode(agent) === 'publish'
          ? 'auto'
          : 'manual',
      reviewDraftCap: isDmKey(agent.platform) ? draftsCap(agent) : null,
    },
    schedulerOn: agent.schedulerOn === true,
    ...notes(defaults, agent),
  };
}

/**
 * Adds each block only for the kinds it concerns. Spreading false adds no key, so other agents do
 * not get an empty block.
 */
function notes(defaults: Defaults, agent: Agent) {
  const kind = kindOf(agent);
  return {
    ...(kind.startsWith('linkedin') && { suppression: linkedinSuppression(defaults) }),
    ...(watchedSite({ platform: kind as Agent['platform'] }) && {
      ownPostReplies: {
        field: 'watchOwnPostReplies',
        enabled: agent.watchOwnPostReplies === true,
        note: "When on, every 20 minutes this agent reads the account's own profile, watches its original posts from the last 72 hours (hand-written ones included; reposts of other people and replies on other people's posts are ignored), and answers new direct replies using this agent's voice and approval mode. Needs the scheduler on. Replies X hides as probable spam are not read. Use get_own_post_replies for watched posts and \"waiting for you\" replies; drafts appear in list_pending_drafts.",
      },
    }),
    ...(kind === 'twitter-dm' && {
      followers: followers(Boolean(agent.icpProfile)),
      suppression: xSuppression(defaults),
    }),
  };
}

/**
 * It is enough that a profile exists; its contents are not examined.
 */
const followers = (firstSource: boolean) => ({
  firstSource,
  note: firstSource
    ? 'Every discovery run checks up to five new people who already follow the account before any cold search. Following is a warm signal, not proof of fit: followers still pass the same ICP scoring, DM-access, daily cap and review steps. Only rows X labels "Follows you" in the main list count.'
    : 'Follower-first discovery needs an ICP profile (productUrl + product analysis in the app); this agent has none, so it uses keyword search only.',
});

/**
 * Gives only the number of accounts, not who they are.
 */
function xSuppression(defaults: Defaults) {
  const count = entriesOf(defaults, 'xSuppression');
  return {
    doNotContactCount: count,
    note: `${several(count, 'X account')} on the user's do-not-contact list. They are skipped before any research, DM or reply is written, and queued drafts to them are withdrawn. Read-only here: the list is account-wide, so it can only be changed in the app.`,
  };
}

function linkedinSuppression(defaults: Defaults) {
  // Account-wide, so each LinkedIn agent reports the same number.
  const count = entriesOf(defaults, 'linkedinSuppression');
  return {
    doNotContactCount: count,
    note: `${several(count, 'LinkedIn profile')} on the user's do-not-contact list. They are skipped before any message or comment is written. Read-only here: the list is account-wide, so it can only be changed in the app, from the outreach queue's ⋯ menu under Do not contact list, or with the Never contact button on a draft.`,
  };
}

/**
 * The count is only information within a larger answer. If the defaults cannot be loaded or the
 * entry is not a list, it is 0, so that the rest of the answer still comes through.
 */
function entriesOf(defaults: Defaults, name: 'xSuppression' | 'linkedinSuppression'): number {
  try {
    const list = defaults.loadDefaults()[name];
    return Array.isArray(list) ? list.length : 0;
  } catch {
    return 0;
  }
}
