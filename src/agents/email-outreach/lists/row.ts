// One row of the user's list, from its columns to an e-mail that waits for review, or to the reason why there is none.

import {
  isFreeMailDomain,
  type ListRowResult,
  normDomain,
  type StoredListRow,
} from '../../../email/email.ts';
import { hasSecurityThreat } from '../../../generation/generation.ts';
import { say } from '../../common/common.ts';
import { doubt, judge } from '../../prospecting/prospecting.ts';
import { emailChoiceLine, findPerson, learnAbout, type Person, readerOf } from '../address-ladder.ts';
import { hasMx, isRoleAddress } from '../addresses.ts';
import type { ProspectCandidate, SiteContacts } from '../candidate.ts';
import { dossierText, ownWords, withoutThreats } from '../dossier.ts';
import { handleOf, labelOf } from '../email-people.ts';
import { findContacts } from '../people/people.ts';
import {
  checkDedupeAndSuppression,
  draftAndQueue,
  type Found,
  NO_CONTACTS,
  waitingDraft,
} from '../qualifying.ts';
import { leastFit, scoreProspect } from '../scoring.ts';
import { type CampaignWork, LIMITS, researchContext } from '../settings.ts';
import { ownSite } from '../sources/sources.ts';
import { resolveEmailForRow } from './address.ts';

/** The day is to blame: the row waits again, and so do those after it. An empty message: the user wanted it. */
export class Interrupted extends Error {}

const SCORING_FAILED = 'Scoring failed — check your AI settings and retry';
const DRAFTING_FAILED = 'Drafting failed — retry, or check your AI settings';
const NO_ANSWER = 'Their site did not answer — hit Retry';
const OFFLINE = 'Web sites cannot be found. Check the internet connection';

const KNOWN: Record<string, ListRowResult> = {
  suppressed: { status: 'suppressed', failReason: 'Address is on your suppression list' },
  already_emailed: { status: 'already_emailed', failReason: 'Already emailed before' },
  already_queued: { status: 'duplicate', failReason: 'Another email to this address waits for your review' },
};

export async function processListRow(work: CampaignWork, row: StoredListRow): Promise<ListRowResult> {
  const { emails, campaign, config } = work;
  const { listType = 'contact', personalize = true } = campaign.listMeta ?? {};
  const domain = companyDomain(row, listType === 'contact');
  const mayLackDomain = listType === 'contact' && isFreeMailDomain(hostOf(row));
  if (!domain && !mayLackDomain) {
    return { status: 'no_domain', failReason: 'No company website — add one to research this row' };
  }
  const recently = emails.domainSentCount(domain, LIMITS.domainCooldownDays);
  if (recently >= (config.maxPerDomain || LIMITS.maxPerDomain)) {
    return { status: 'skipped', failReason: `Already emailed ${domain} recently (domain cooldown)` };
  }
  if (hasSecurityThreat([row.company, row.contact_name, row.title].join('\n'))) {
    return { status: 'failed', failReason: 'This row talks to the agent instead of naming somebody' };
  }

  let isCertain = true;
  const context = researchContext(work, () => {
    isCertain = false;
  });
  const candidate = candidateOf(row, domain);
  let contacts: SiteContacts = NO_CONTACTS;
  let words = '';
  if (domain) {
    say(work, `Reading ${domain}...`);
    contacts = await findContacts(domain, context);
    words = await ownWords(domain, context);
  }
  let person: Person | null = row.contact_name ? { name: row.contact_name, role: row.title } : null;
  if (!person && listType === 'company') person = await findPerson(candidate, contacts, context);
  candidate.name = person?.name ?? null;
  candidate.title = person?.role ?? null;
  if (personalize && person) await learnAbout(person, candidate, context);

  const label = labelOf(candidate);
  const foundName = person?.name;
  say(work, `Scoring ${label} against your ICP...`);
  const evidence = [candidate.evidence, activity(candidate)].filter(Boolean).join('\n');
  const fit = await scoreProspect(work, dossierText({ ...candidate, evidence }, contacts, words));
  if (fit === 'unavailable') throw new Interrupted(SCORING_FAILED);
  const handle = handleOf(candidate);
  if (fit === 'unreadable') {
    const mark = () => judge(work, handle, 'score_failed');
    const verdict = doubt(work, handle, 'score', mark, () => putBack(work, row));
    return inDoubt(row, verdict, { status: 'failed', failReason: SCORING_FAILED, foundName });
  }
  const { score, reasoning } = fit;
  const known = { foundName, icpScore: score };
  if (score < leastFit(work) && !row.force_draft) {
    say(work, `${label}: ${score}/100 — below threshold (${leastFit(work)}).`);
    // Of a site that did not answer, nothing but its name was judged.
    if (domain && !words && !isCertain) return { ...known, status: 'failed', failReason: NO_ANSWER };
    return { ...known, status: 'low_score', failReason: reasoning || `Scored ${score}/100` };
  }

  const isOfCompanies = listType === 'company';
  const verified = await resolveEmailForRow(
    { row, isOfCompanies, candidate, contacts, person },
    { ...context, db: emails },
  );
  if (!verified) {
    if (domain && (await hasMx(domain)) === null) {
      const verdict = doubt(
        work,
        handle,
        'sites',
        () => {},
        () => putBack(work, row),
      );
      return inDoubt(row, verdict, { ...known, status: 'failed', failReason: NO_ANSWER }, OFFLINE);
    }
    if (!isCertain) return { ...known, status: 'failed', failReason: NO_ANSWER };
    const failReason = foundName
      ? `Couldn't find a verified email for ${foundName}`
      : 'No verified email found on their site';
    return { ...known, status: 'no_email', failReason };
  }
  const { email } = verified;
  const foundEmail = email;
  const refusal = refusalOf(work, email);
  if (refusal) return { ...known, ...refusal, foundEmail };

  const emailChoice =
    verified.method === 'csv'
      ? 'Address came from your imported list.'
      : emailChoiceLine(verified, candidate, contacts, person);
  candidate.research = { ...candidate.research, emailChoice };
  const { doubt: earlier } = work.people;
  let drafted: ListRowResult | undefined;
  const found: Found = { candidate, contacts, words, scored: { score, reasoning, observation: fit.hook } };
  const verdict = await draftAndQueue(work, {
    ...found,
    verified,
    reader: readerOf({ verified, person }, candidate),
    // Whatever moment the application ends at, a row has its draft and says so, or neither.
    alsoEnter(messageId) {
      const prospectId = emails.getMessage(messageId)?.prospect_id;
      drafted = { ...known, status: 'drafted', foundEmail, prospectId, messageId };
      emails.setListRowResult(row.id, drafted);
    },
  });
  if (drafted) return drafted;
  const failed = { ...known, foundEmail, status: 'failed', failReason: DRAFTING_FAILED } as const;
  if (verdict !== 'stop') {
    if (work.people.doubt) work.people.doubt.undo = () => putBack(work, row);
    return { ...failed, ...refusalOf(work, email) };
  }
  // A model that wrote nothing of use twice was at least there.
  if (earlier && !work.people.doubt) return inDoubt(row, verdict, failed);
  throw new Interrupted(config.shouldStop?.() ? '' : DRAFTING_FAILED);
}

/** Where the next row met the same, the day is to blame for both. One that was tried before had its second chance. */
function inDoubt(
  { attempts }: StoredListRow,
  verdict: 'next' | 'stop',
  result: ListRowResult,
  trouble = result.failReason,
): ListRowResult {
  if (verdict === 'stop' && attempts === 0) throw new Interrupted(trouble ?? '');
  return result;
}

function putBack({ emails }: CampaignWork, { id, attempts }: StoredListRow): void {
  if (attempts === 0) emails.requeueListRow(id);
}

const hostOf = ({ contact_email: email }: StoredListRow) => email?.split('@')[1] ?? '';

function companyDomain(row: StoredListRow, mayComeFromAddress: boolean): string | null {
  const host = hostOf(row);
  return siteIn(row.domain) ?? (mayComeFromAddress && !isFreeMailDomain(host) ? siteIn(host) : null);
}

/** Columns for websites also hold "n/a", and pages on sites that belong to others. */
function siteIn(text: string | null): string | null {
  const { domain } = ownSite(`https://${normDomain(text)}`);
  return domain && /\.[a-z][a-z\d-]+$/.test(domain) ? domain : null;
}

function candidateOf(row: StoredListRow, domain: string | null): ProspectCandidate {
  const { id, company, contact_name: name, contact_email: email, linkedin_url: linkedinUrl } = row;
  const signals = withoutThreats(row.signals ?? '');
  return {
    identityKeys: [...(domain ? [`domain:${domain}`] : []), `csvrow:${id}`],
    source: 'csv-list',
    name,
    title: row.title,
    company: company || domain,
    domain,
    siteUrl: domain ? `https://${domain}` : null,
    sourceUrl: linkedinUrl,
    location: row.location,
    evidence: signals && `From your list:\n${signals}`,
    // An inbox that many read is nobody's own.
    knownEmail: name && email && !isRoleAddress(email) ? email : null,
    research: { signals: row.signals ?? undefined, linkedinUrl: linkedinUrl ?? undefined },
  };
}

function activity({ research }: ProspectCandidate): string {
  const lines = research?.personObservations?.map((line) => `- ${line}`) ?? [];
  return lines.length > 0 ? ['Recent activity:', ...lines].join('\n') : '';
}

function refusalOf(work: CampaignWork, email: string): ListRowResult | undefined {
  const known = checkDedupeAndSuppression(work, email) ?? waitingDraft(work, email);
  return known ? KNOWN[known] : undefined;
}
