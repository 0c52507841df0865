// One row of the user's list, from its columns to an e-mail that waits for review, or to the reason why there
// is none.

import type { ListRowResult, StoredListRow } from '../../../email/email.ts';
import { hasSecurityThreat } from '../../../generation/generation.ts';
import { say } from '../../common/common.ts';
import { recordFailure } from '../../prospecting/prospecting.ts';
import {
  emailChoiceLine,
  findPerson,
  isGuess,
  learnAbout,
  type Person,
  readerOf,
} from '../address-ladder.ts';
import { hasMx, type VerifiedEmail } from '../addresses.ts';
import type { ProspectCandidate } from '../candidate.ts';
import { dossierText, ownWords } from '../dossier.ts';
import { handleOf } from '../email-people.ts';
import { objectionTo, objectionToCompany } from '../objections.ts';
import { findContacts, ownContacts, withAddressesIn } from '../people/people.ts';
import { draftAndQueue, type Found, NO_CONTACTS } from '../qualifying.ts';
import { minFit, scoreProspect } from '../scoring.ts';
import { type CampaignWork, LIMITS, researchContext } from '../settings.ts';
import { resolveEmailForRow } from './address.ts';
import { candidateOf, companyDomain, labelOfRow } from './listed.ts';

/**
 * The cause is not the row, so this row and the rest of the list wait. The message is empty when the user
 * stopped the work.
 */
export class RowPostponed extends Error {}

/** Nothing is known about the row yet, so this does not count as a try. */
export class NoNetwork extends RowPostponed {
  constructor() {
    super('There is no internet connection');
  }
}

/** A lower score is for people whom something rules out, such as competitors. */
const RULED_OUT = 30;

/** Some rows hold nothing but an address. A model that is asked about nothing finds that nothing fits. */
const UNKNOWN = { reasoning: 'Only their address is known.', hook: '' };

const SCORING_FAILED = 'Scoring failed — check your AI settings and retry';
const DRAFTING_FAILED = 'Drafting failed — retry, or check your AI settings';
const SITE_SILENT = 'Their site did not answer — hit Retry';
const NO_ANSWER = 'What could tell their address did not answer — hit Retry';
const OFFLINE = 'Web sites cannot be found. Check the internet connection';

const KNOWN: Record<string, ListRowResult> = {
  suppressed: { status: 'suppressed', failReason: 'Address is on your suppression list' },
  already_emailed: { status: 'already_emailed', failReason: 'Already emailed before' },
  already_queued: { status: 'duplicate', failReason: 'Another email to this address waits for your review' },
  company_emailed: { status: 'already_emailed', failReason: 'Already emailed this company before' },
  company_queued: { status: 'duplicate', failReason: 'Another email to this company waits for your review' },
};

export async function processListRow(work: CampaignWork, row: StoredListRow): Promise<ListRowResult> {
  const { emails, campaign, config } = work;
  const { listType = 'contact', personalize = true } = campaign.listMeta ?? {};
  const isOfCompanies = listType === 'company';
  const domain = companyDomain(row, isOfCompanies);
  if (!domain && !row.contact_email) {
    return { status: 'no_domain', failReason: 'No company website — add one to research this row' };
  }
  const company = objectionToCompany(work, domain);
  if (company) return KNOWN[company];
  const max = config.maxPerDomain || LIMITS.maxPerDomain;
  const recently = emails.domainSentCount(domain, LIMITS.domainCooldownDays);
  if (recently >= max) {
    return { status: 'skipped', failReason: `Already emailed ${domain} recently (domain cooldown)` };
  }
  if (recently + emails.firstEmailsTo(domain).open >= max) {
    return { status: 'duplicate', failReason: `Enough emails to ${domain} wait for you already` };
  }
  if (hasSecurityThreat([row.company, row.contact_name, row.title, row.location].join('\n'))) {
    return { status: 'failed', failReason: 'This row talks to the agent instead of naming somebody' };
  }

  // The second try always gives a result, even when a site does not answer: some never do.
  let isCertain = true;
  /** Why the user's paid service for finding addresses could not be asked. */
  let finderTrouble = '';
  const newContext = () =>
    researchContext(work, (why) => {
      isCertain = row.attempts > 0;
      finderTrouble ||= why ?? '';
    });
  let context = newContext();
  const candidate = candidateOf(row, domain);
  let contacts = NO_CONTACTS;
  let words = '';
  if (domain) {
    say(work, `Reading ${domain}...`);
    contacts = await findContacts(domain, context, { again: row.attempts > 0 });
    if (contacts.missedOn && !contacts.isOffline && contacts.emails.every(isGuess)) {
      // The network may have come back just now. Before an address is guessed, the site is asked once more.
      context = newContext();
      contacts = await findContacts(domain, context, { again: true });
    }
    // Somebody else may answer in place of the site, and its words are remembered for days.
    if (contacts.isOffline) throw new NoNetwork();
    words = await ownWords(domain, context);
    contacts = withAddressesIn(words, contacts);
  }
  const isSiteSilent = !isCertain;
  let person: Person | null = row.contact_name ? { name: row.contact_name, role: row.title } : null;
  // An address on the domain proves that the domain belongs to their company, and not to a portal.
  if (domain && (isOfCompanies || !row.contact_email?.endsWith(`@${domain}`))) {
    const own = await ownContacts(candidate, { contacts, words }, context);
    if (config.shouldStop?.()) throw new RowPostponed('');
    if (own === 'unavailable') throw new RowPostponed(SCORING_FAILED);
    if (own === 'unreadable') {
      const failure = { handle: handleOf(candidate), kind: 'score', reason: SCORING_FAILED } as const;
      return failedRow(work, row, failure, { status: 'failed', failReason: SCORING_FAILED });
    }
    ({ contacts, words } = own);
  }
  if (!person && isOfCompanies) person = await findPerson(candidate, contacts, context);
  candidate.name = person?.name ?? null;
  candidate.title = person?.role ?? null;
  if (personalize && person) await learnAbout(person, candidate, context);

  const label = labelOfRow(row);
  const foundName = person?.name;
  if (config.shouldStop?.()) throw new RowPostponed('');
  say(work, `Scoring ${label} against your ICP...`);
  const evidence = [candidate.evidence, activity(candidate)].filter(Boolean).join('\n');
  const dossier = dossierText({ ...candidate, evidence }, contacts, words);
  const fit = dossier ? await scoreProspect(work, dossier) : { ...UNKNOWN, score: minFit(work) };
  if (fit === 'unavailable') throw new RowPostponed(SCORING_FAILED);
  const handle = handleOf(candidate);
  if (fit === 'unreadable') {
    const failed = { status: 'failed', failReason: SCORING_FAILED, foundName } as const;
    return failedRow(work, row, { handle, kind: 'score', reason: SCORING_FAILED }, failed);
  }
  const { score, reasoning } = fit;
  const known = { foundName, icpScore: score };
  // Many domains have mail and no site. Without words from a site and notes, little more than the name was judged,
  // and the user has chosen this row and its address.
  const min = words || evidence || !row.contact_email ? minFit(work) : Math.min(RULED_OUT, minFit(work));
  if (score < min && !row.force_draft) {
    say(work, `${label}: ${score}/100 — below threshold (${min}).`);
    // The site did not answer, so only the name was judged.
    if (isSiteSilent && !words) return { ...known, status: 'failed', failReason: SITE_SILENT };
    return { ...known, status: 'low_score', failReason: reasoning || `Scored ${score}/100` };
  }

  const verified = await resolveEmailForRow(
    { row, isOfCompanies, candidate, contacts, person },
    { ...context, db: emails },
  );
  if (config.shouldStop?.()) throw new RowPostponed('');
  if (!verified) {
    if (contacts.missedOn) context.unanswered();
    const isOffline = domain !== null && (await hasMx(domain)) === null;
    if (!isCertain || finderTrouble || (isOffline && row.attempts === 0)) {
      const failReason = finderTrouble || (isCertain || isSiteSilent ? SITE_SILENT : NO_ANSWER);
      const failed = { ...known, status: 'failed', failReason } as const;
      return isOffline ? failedRow(work, row, { handle, kind: 'sites', reason: OFFLINE }, failed) : failed;
    }
    const failReason = foundName
      ? `Couldn't find a verified email for ${foundName}`
      : 'No verified email found on their site';
    return { ...known, status: 'no_email', failReason };
  }
  const scored = { score, reasoning, observation: fit.hook };
  return draftFor(work, row, { candidate, contacts, words, scored, verified, person });
}

async function draftFor(
  work: CampaignWork,
  row: StoredListRow,
  { verified, person, ...found }: Found & { verified: VerifiedEmail; person: Person | null },
): Promise<ListRowResult> {
  const { emails, people, config } = work;
  const { candidate, contacts, scored } = found;
  const { email } = verified;
  const known = { foundName: person?.name, foundEmail: email, icpScore: scored.score };
  const reader = readerOf({ verified, person }, candidate, contacts);
  const refusal = () => {
    const objection = objectionTo(work, { email, reader, candidate });
    return objection && KNOWN[objection];
  };
  const early = refusal();
  if (early) return { ...known, ...early };

  const emailChoice =
    verified.method === 'csv'
      ? 'Address came from your imported list.'
      : emailChoiceLine(verified, candidate, contacts, person);
  candidate.research = { ...candidate.research, emailChoice };
  const { lastFailure: earlier } = people;
  let drafted: ListRowResult | undefined;
  const verdict = await draftAndQueue(work, {
    ...found,
    verified,
    reader,
    // The row and its draft are stored in one transaction, so that a crash cannot separate them.
    alsoRecord(messageId) {
      const prospectId = emails.getMessage(messageId)?.prospect_id;
      drafted = { ...known, status: 'drafted', prospectId, messageId };
      emails.setListRowResult(row.id, drafted);
    },
  });
  if (drafted) return drafted;
  const failed = { ...known, status: 'failed', failReason: DRAFTING_FAILED } as const;
  const { lastFailure: latest } = people;
  if (verdict !== 'stop') {
    if (latest && latest !== earlier) latest.undo = () => putBack(work, row);
    return { ...failed, ...refusal() };
  }
  // The model answered both times, but with nothing usable, so the row is the cause.
  if (earlier && !latest) return retryOnce(row, DRAFTING_FAILED, failed);
  throw new RowPostponed(config.shouldStop?.() ? '' : DRAFTING_FAILED);
}

/** Waits for the next row before deciding: if that fails in the same way, the cause is not the row. */
function failedRow(
  work: CampaignWork,
  row: StoredListRow,
  { handle, kind, reason }: { handle: string; kind: 'score' | 'sites'; reason: string },
  result: ListRowResult,
): ListRowResult {
  const mark = () => {};
  const verdict = recordFailure(work, handle, kind, mark, () => putBack(work, row));
  return verdict === 'stop' ? retryOnce(row, reason, result) : result;
}

/**
 * The first failure puts the row back into the queue. The second one is final, so that the row does not block
 * the others.
 */
function retryOnce({ attempts }: StoredListRow, reason: string, result: ListRowResult): ListRowResult {
  if (attempts === 0) throw new RowPostponed(reason);
  return result;
}

function putBack({ emails }: CampaignWork, { id, attempts }: StoredListRow): void {
  if (attempts === 0) emails.requeueListRow(id);
}

function activity({ research }: ProspectCandidate): string {
  const lines = research?.personObservations?.map((line) => `- ${line}`) ?? [];
  return lines.length > 0 ? ['Recent activity:', ...lines].join('\n') : '';
}
