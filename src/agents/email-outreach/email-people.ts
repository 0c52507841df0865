// The people whom an agent has judged and written to by e-mail. A business can turn up under several keys,
// such as its domain and the name of a repository. Results are stored under all of them, so that it is
// recognised each time.

import { type EmailStore, isFreeMailDomain } from '../../email/email.ts';

import type { Judgement, People } from '../prospecting/prospecting.ts';
import type { ProspectCandidate } from './candidate.ts';

type ProspectInput = Parameters<EmailStore['upsertProspect']>[0];

/** What is stored with an e-mail for the queue and for sending. */
export interface EmailDetails {
  campaignId: string;
  accountId?: string | null;
  prospect: ProspectInput & { email: string };
  subject: string;
  body: string;
}

export type EmailPeople = People<EmailDetails, string>;

const QUEUED = 'queued';
const NAME = '\n\n';

/** The candidate's name in lines for the user. */
export const labelOf = ({ company, name, domain }: ProspectCandidate): string =>
  company || name || domain || 'somebody';

/**
 * The functions shared by all agents know a person by one text. Here it holds the candidate's keys and name;
 * a single key works too.
 */
export const handleOf = (candidate: ProspectCandidate): string =>
  `${candidate.identityKeys.join('\n')}${NAME}${labelOf(candidate)}`;

export const nameIn = (handle: string): string => handle.split(NAME).at(-1) ?? handle;

const keysIn = (handle: string) => handle.split(NAME)[0].split('\n');

/** Adds the domains above a subdomain: "blog.acme.com" is Acme as well. */
function withWholeDomain(key: string): string[] {
  const labels = key.startsWith('domain:') ? key.slice('domain:'.length).split('.') : [];
  return [key, ...labels.slice(1, -1).map((_, index) => `domain:${labels.slice(index + 1).join('.')}`)];
}

export function emailPeople(emails: EmailStore, agentId: string): EmailPeople {
  const knownUnder = (keys: string[]) =>
    keys.map((key) => emails.evaluationOf(agentId, key)).filter((evaluation) => evaluation !== null);
  const known = (handle: string) => knownUnder(keysIn(handle));
  const isQueued = ({ outcome }: Judgement) => outcome === QUEUED;

  /** Once an e-mail is drafted, the key keeps that status, whatever is found out later. */
  function record(handle: string, outcome: string, score?: number | null, at?: string): void {
    for (const key of keysIn(handle)) {
      if (emails.wasEvaluated(agentId, key) === QUEUED && outcome !== QUEUED) continue;
      emails.markEvaluated(agentId, key, outcome, score, at);
    }
  }

  return {
    judge: record,
    judgementOf: (handle) => known(handle).find(isQueued) ?? known(handle).sort(latestFirst)[0] ?? null,
    restore: (handle, { outcome, at }) => record(handle, outcome, null, at),
    isWrittenTo: (handle) => knownUnder(keysIn(handle).flatMap(withWholeDomain)).some(isQueued),
    // Two agents never write to the same person by e-mail, so there is no earlier contact to ask the user
    // about.
    earlierContact: () => null,
    keepDraft: ({ handle, score, more, alsoRecord }) =>
      emails.getDb().transaction(() => {
        if (!more) throw new Error('An e-mail needs to know its campaign.');
        const { campaignId, accountId, prospect, subject, body } = more;
        const prospectId = emails.upsertProspect(prospect);
        emails.linkCampaignProspect(campaignId, prospectId, 'drafted');
        const id = emails.insertDraft({
          campaignId,
          agentId,
          prospectId,
          // A run can last for hours, and the user may have chosen another mailbox since it began.
          accountId: emails.getCampaign(campaignId)?.settings?.emailAccountId || accountId,
          subject,
          bodyText: body,
        });
        alsoRecord?.(id);
        record(handle, QUEUED, score);
        record(addressKey(prospect.email), QUEUED, score);
        // Another source may find the company by its domain alone, or the same person at another address.
        const host = prospect.email.slice(prospect.email.indexOf('@') + 1).toLowerCase();
        if (!isFreeMailDomain(host)) record(`domain:${host}`, QUEUED, score);
        emails.bumpDaily(agentId, { drafted: 1, discovered: 1 });
        return id;
      }),
    announce: (emit, messageId) => emit('outreach-email-updated', { messageId, status: 'pending_review' }),
    hasDraftedSince: (at) => emails.draftedSince(agentId, at) > 0,
    waiting: () => emails.toReview(agentId),
  };
}

const latestFirst = (one: Judgement, other: Judgement) => (one.at < other.at ? 1 : -1);

export const addressKey = (email: string): string => `email:${email}`;
