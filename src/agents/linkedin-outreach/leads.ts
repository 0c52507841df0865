// People found by a search, and how they are stored in the agent's pool.

import type { LinkedInCandidate } from '../../outreach/outreach.ts';
import { linkedinProfileAt, linkedinSlug } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import type { OutreachWork } from './settings.ts';

export interface Lead {
  /** The slug of the profile. */
  key: string;
  profileUrl: string;
  name: string;
  headline: string;
  /** What the person wrote, or what is known of them from the list. */
  hook: string;
  degree?: linkedin.FoundPerson['degree'];
  /** `engaged`: a comment agent of the user has answered them. */
  sourceType: 'topic' | 'post' | 'search' | 'connections' | 'engaged';
  sourceRole?: 'author' | 'commenter' | 'search';
  sourceUrl: string | null;
  /** The keyword, or the search for people, that led to them. */
  topic?: string;
}

type Source = Pick<Lead, 'sourceType' | 'sourceRole' | 'sourceUrl' | 'topic'>;

export function leadsFrom(people: linkedin.FoundPerson[], source: Source): Lead[] {
  return people.flatMap((person) => {
    const key = linkedinSlug(person.profileUrl);
    const profileUrl = linkedinProfileAt(person.profileUrl);
    return key && profileUrl ? [{ ...person, ...source, key, profileUrl }] : [];
  });
}

/** People whom the user's comment agents answered in the last weeks, the latest first. */
export function engagedLeads(work: OutreachWork): Lead[] {
  const leads = work.config.engagedLinkedInProfiles.flatMap(({ profileUrl, name, hook, sourceUrl }) =>
    leadsFrom([{ profileUrl, name: name.trim(), hook, headline: '' }], {
      sourceType: 'engaged',
      sourceRole: 'author',
      topic: 'past engagement',
      sourceUrl: linkedin.canonicalPostUrl(sourceUrl ?? '') ?? null,
    }),
  );
  const { suppressedProfiles } = work.config;
  return leads.filter((lead) => isNew(work, lead) && !suppressedProfiles.includes(lead.key));
}

/** True for people whom the agent has neither judged nor written to. */
export function isNew({ agentId, outreach, kind, config }: OutreachWork, lead: Lead): boolean {
  return (
    !isOwn(lead, config.linkedinHandle) &&
    outreach.wasEvaluated(agentId, lead.key, kind.platform) === null &&
    !outreach.hasContacted(agentId, lead.key, kind.platform)
  );
}

/** True for the user. Their settings may hold their name or the address of their profile. */
export function isOwn({ key, name }: Pick<Lead, 'key' | 'name'>, own: string): boolean {
  const known = linkedin.plainSlug(own);
  return known !== '' && (known === key || known === linkedin.plainSlug(name));
}

export function candidateFromPool(row: LinkedInCandidate): Lead {
  return {
    key: row.prospect_key,
    profileUrl: row.profile_url,
    name: row.display_name ?? '',
    headline: '',
    hook: row.source_context ?? '',
    sourceUrl: row.source_url,
    topic: row.topic ?? undefined,
    sourceType: (row.source_type ?? 'search') as Lead['sourceType'],
    sourceRole: (row.source_role ?? undefined) as Lead['sourceRole'],
  };
}
