// Why somebody gets no first e-mail: they do not want any, or already have one. Checked before anything is
// looked up, and again right before a draft is stored.

import { mayWriteAgain } from '../../email/email.ts';
import type { Person } from './address-ladder.ts';
import type { ProspectCandidate } from './candidate.ts';
import { addressKey, handleOf } from './email-people.ts';
import { namePatternCandidates } from './people/people.ts';
import type { CampaignWork, EmailWork } from './settings.ts';

export function earlyDedupeCheck(
  work: CampaignWork,
  candidate: ProspectCandidate,
): { outcome: string; reason: string } | null {
  if (work.people.isWrittenTo(handleOf(candidate))) {
    return { outcome: 'already_queued', reason: 'already in your queue' };
  }
  const { knownEmail } = candidate;
  const outcome = knownEmail ? checkDedupeAndSuppression(work, knownEmail) : null;
  return outcome && { outcome, reason: REASONS[outcome] };
}

const REASONS = { suppressed: 'on suppression list', already_emailed: 'already emailed by another campaign' };

function checkDedupeAndSuppression(
  { emails, campaign }: Pick<CampaignWork, 'emails' | 'campaign'>,
  email: string,
): keyof typeof REASONS | null {
  if (emails.isSuppressed(email)) return 'suppressed';
  const earlier = emails.anyAgentEmailed(email);
  return !earlier || mayWriteAgain(campaign, earlier) ? null : 'already_emailed';
}

interface Addressee {
  email: string;
  reader: Pick<Person, 'name'> | null;
  candidate: ProspectCandidate;
}

/** A company on a list of companies gets one first e-mail, however many rows, lists and searches name it. */
export function objectionToCompany({ emails, campaign }: CampaignWork, domain: string | null) {
  if (campaign.listMeta?.listType !== 'company') return null;
  const { open, sent_at } = emails.firstEmailsTo(domain);
  if (open > 0) return 'company_queued';
  return sent_at === null || mayWriteAgain(campaign, { sent_at }) ? null : 'company_emailed';
}

/**
 * Somebody with several addresses is still one person: what one address was sent, or refused, counts for all.
 */
export function objectionTo(work: CampaignWork, addressee: Addressee) {
  const company = objectionToCompany(work, addressee.candidate.domain);
  if (company) return company;
  for (const email of [addressee.email, ...otherAddresses(work, addressee)]) {
    const known = checkDedupeAndSuppression(work, email) ?? waitingDraft(work, email, addressee.candidate);
    if (known) return known;
  }
  return null;
}

/** Other addresses of the same person, recognised by the same name, or by an address built from the name. */
function otherAddresses(
  { emails }: EmailWork,
  { email, reader, candidate: { domain } }: Addressee,
): string[] {
  const isOf = (address: string, name: string) =>
    namePatternCandidates(name, domain ?? '', null).some((one) => one.email === address);
  return emails
    .reachedAt(domain)
    .filter((known) => {
      if (known.email === email) return false;
      if (known.name && reader) return known.name.toLowerCase() === reader.name.toLowerCase();
      return known.name ? isOf(email, known.name) : reader !== null && isOf(known.email, reader.name);
    })
    .map((known) => known.email);
}

/**
 * Whether this address already has a draft, from another business or another agent. A search does not offer
 * people again whom the user has skipped; a list does.
 */
function waitingDraft(
  { emails, people }: EmailWork,
  email: string,
  { source }: Pick<ProspectCandidate, 'source'>,
): 'already_queued' | null {
  const isDrafted =
    source !== 'csv-list' && people.isWrittenTo(addressKey(email)) && !emails.anyAgentEmailed(email);
  return isDrafted || emails.isDraftedTo(email) ? 'already_queued' : null;
}
