// Checks one business after the other: whether it was written to before, whether it fits, who reads its mail,
// and what to write. Free checks come first. When a site or service does not answer today, the business is
// tried again on another day.

import { reportBlocked, say } from '../common/common.ts';
import {
  draftMessage,
  fileDraft,
  isOpen,
  isPostponed,
  judge,
  recordFailure,
  recordUnread,
  sayUntilNextRun,
  type Verdict,
  wasUnread,
} from '../prospecting/prospecting.ts';
import { chooseAddress, emailChoiceLine, type Person, readerOf } from './address-ladder.ts';
import type { VerifiedEmail } from './addresses.ts';
import type { ProspectCandidate, SiteContacts } from './candidate.ts';
import { OFFLINE } from './discovery.ts';
import { dossierText, ownWords, talksToModels, withoutThreats } from './dossier.ts';
import { handleOf, labelOf } from './email-people.ts';
import { earlyDedupeCheck, objectionTo } from './objections.ts';
import { fetchPublicProfile, findContacts, ownContacts, withAddressesIn } from './people/people.ts';
import { minFit, scoreProspect } from './scoring.ts';
import { type CampaignWork, LIMITS, researchContext } from './settings.ts';
import { ADAPTERS, ownDomain } from './sources/sources.ts';
import { writeEmail } from './writing.ts';

/**
 * One object shared by all candidates without a domain. Code that finds an address has to build a
 * new object instead of adding to these arrays.
 */
export const NO_CONTACTS: SiteContacts = { emails: [], phone: null, passages: [] };

/**
 * Returns `next` to go on with another candidate, `stop` to end the run, or else the id of the
 * stored draft. It changes `candidate` as it learns more, and the later steps and the stored
 * prospect rely on those changes.
 */
export async function qualifyAndDraftOne(
  work: CampaignWork,
  candidate: ProspectCandidate,
): Promise<Verdict<string>> {
  const { emails, config, campaign } = work;
  // Turns false as soon as one look-up for this candidate gets no answer, and never turns back.
  let isCertain = true;
  const context = researchContext(work, () => {
    isCertain = false;
  });
  // A rejection is stored as final only if everything answered, or if this candidate was already
  // left unread before. So a site that stays silent is not tried for ever. The handle is worked
  // out at each call because the domain and identity keys of the candidate change further down.
  const ruleOut = (outcome: string, score?: number) => {
    const handle = handleOf(candidate);
    if (isCertain || wasUnread(work, handle)) judge(work, handle, outcome, score);
    else recordUnread(work, handle);
    return 'next' as const;
  };

  if (candidate.source === 'product-hunt' && !candidate.siteUrl) {
    candidate.siteUrl = await ADAPTERS['product-hunt'].resolveWebsite(null, candidate, context);
  }
  // Has to be read before the next line fills in the domain. It marks candidates whose site
  // becomes known only now, which the look at earlier judgements below depends on.
  const isNewSite = !candidate.domain && candidate.siteUrl !== null;
  if (isNewSite) candidate.domain = await ownDomain(candidate, context);
  const { domain } = candidate;
  // Added at the end, so that the first key stays the one under which the candidate was found;
  // `judgedBySite` uses that one.
  if (isNewSite && domain) candidate.identityKeys.push(`domain:${domain}`);
  const label = labelOf(candidate);
  // A known address is enough to go on without a site. The reading of pages and the sorting of
  // contacts are then skipped.
  if (!domain && !candidate.knownEmail) return ruleOut('no_domain');
  if (talksToModels(candidate)) {
    say(work, 'One of them talks to the agent instead of people — skipping.', 'warn');
    return ruleOut('prescreen_reject');
  }
  // Judged directly and not through `ruleOut`, since this rests on stored records and not on
  // whether a site answered.
  const early = earlyDedupeCheck(work, candidate);
  if (early) {
    const { outcome, reason } = early;
    judge(work, handleOf(candidate), outcome);
    work.emit('email-deduped', { label, reason });
    say(work, `Deduped ${label} — ${reason}. Skipped before research (0 tokens spent).`);
    return 'next';
  }
  const earlier = isNewSite && domain && judgedBySite(work, candidate);
  if (earlier) return earlier;
  // With the defaults, two e-mails to a domain within 30 days rule out a further one. A setting of
  // 0 counts as not set and gives the default.
  if (
    emails.domainSentCount(domain, LIMITS.domainCooldownDays) >= (config.maxPerDomain || LIMITS.maxPerDomain)
  ) {
    judge(work, handleOf(candidate), 'domain_cooldown');
    work.emit('email-deduped', { label, reason: 'domain recently contacted' });
    return 'next';
  }

  let contacts = NO_CONTACTS;
  let words = '';
  if (domain) {
    say(work, `Reading ${domain} for contact info...`);
    contacts = await findContacts(domain, context);
    // The missing connection says nothing about the business, so the run stops without a judgement
    // and the candidate stays open.
    if (contacts.isOffline) {
      reportBlocked(work, OFFLINE, 'warn');
      return 'stop';
    }
    // The words come first because they may contain addresses that the contacts lack.
    words = await ownWords(domain, context);
    contacts = withAddressesIn(words, contacts);
  }
  // Once a run is to stop, its look-ups fail on purpose. Checking here, and again after the other
  // slow steps, keeps those failures from counting against the business.
  if (config.shouldStop?.()) return 'stop';
  // This is the opposite of the condition in `ruleOut`, so the call below records the candidate as
  // unread and the outcome `no_domain` is not stored. Leaving here also saves the scoring call on
  // a dossier with gaps.
  if (!isCertain && !wasUnread(work, handleOf(candidate))) {
    say(work, `${label}: their site does not answer today — trying again another day.`);
    return ruleOut('no_domain');
  }
  // Filtered after the profile line is added, because that text also comes from a stranger.
  candidate.evidence = withoutThreats(await withProfile(candidate, context));

  say(work, `Scoring ${label} against your ICP...`);
  const fit = await scoreProspect(work, dossierText(candidate, contacts, words));
  // A silent model stops the run without a judgement, while an answer that can't be read is
  // recorded as a failure of this one candidate.
  if (fit === 'unavailable') return 'stop';
  if (fit === 'unreadable') {
    const handle = handleOf(candidate);
    return recordFailure(work, handle, 'score', () => judge(work, handle, 'score_failed'));
  }
  const { score, reasoning } = fit;
  // A score equal to the minimum passes: with the default of 45, a 45 goes on and a 44 is ruled
  // out.
  if (score < minFit(work)) {
    say(work, `${label}: ${score}/100 — below threshold (${minFit(work)}). ${reasoning}`);
    return ruleOut('low_score', score);
  }
  say(work, `${label}: ${score}/100 — good fit. ${reasoning}`);

  // Sorting out whose the addresses are takes the model again, so it waits until the score is good
  // enough.
  if (domain) {
    const own = await ownContacts(candidate, { contacts, words }, context);
    if (config.shouldStop?.()) return 'stop';
    if (own === 'unavailable') {
      sayUntilNextRun(work, `The model did not say whose the addresses of ${label} are.`);
      return 'stop';
    }
    if (own === 'unreadable') {
      const handle = handleOf(candidate);
      return recordFailure(work, handle, 'score', () => judge(work, handle, 'score_failed', score));
    }
    ({ contacts, words } = own);
  }
  const choice = await chooseAddress(candidate, contacts, { ...context, db: emails });
  if (config.shouldStop?.()) return 'stop';
  const { verified, person } = choice;
  const scored = { score, reasoning, observation: fit.hook };
  const found = { candidate, contacts, words, scored };
  if (!verified) {
    // Sets `isCertain` to false through the callback given to `researchContext`, so it has to come
    // before the check below and before `ruleOut`.
    if (contacts.missedOn) context.unanswered();
    // Somebody who will be looked at again is not stored yet, or they would be stored twice.
    if (isCertain || wasUnread(work, handleOf(candidate))) {
      const prospectId = emails.upsertProspect(prospectOf(found, person));
      const phone = candidate.phone || contacts.phone;
      emails.linkCampaignProspect(campaign.id, prospectId, phone ? 'phone_only' : 'no_email');
      say(work, `${label}: no usable email found — kept for later enrichment.`);
    } else
      say(work, `${label}: what could tell their address does not answer today — trying again another day.`);
    return ruleOut('no_email', score);
  }
  const emailChoice = emailChoiceLine(verified, candidate, contacts, person);
  // Kept on the candidate because `prospectOf` copies its research into the stored prospect.
  candidate.research = { ...candidate.research, emailChoice };
  const { email } = verified;
  const reader = readerOf(choice, candidate, contacts);
  // The early check ran before the address and its reader were known, so objections to either can
  // only show here.
  const known = objectionTo(work, { email, reader, candidate });
  if (known) {
    judge(work, handleOf(candidate), known, score);
    return 'next';
  }
  return draftAndQueue(work, { ...found, verified, reader });
}

/** Some candidates' sites only become known here. Another source may have led to the same site before. */
function judgedBySite(work: CampaignWork, candidate: ProspectCandidate): 'next' | undefined {
  // A postponed site is passed over without a judgement, and an open one counts as not judged yet.
  // An earlier outcome is copied to the candidate's first key, so that it is also on record under
  // the source that led here this time.
  const site = `domain:${candidate.domain}`;
  if (isPostponed(work, site)) return 'next';
  const outcome = isOpen(work, site) ? undefined : work.people.judgementOf(site)?.outcome;
  if (!outcome) return undefined;
  judge(work, candidate.identityKeys[0], outcome);
  return 'next';
}

export interface Found {
  candidate: ProspectCandidate;
  contacts: SiteContacts;
  /** What the business says about itself. */
  words: string;
  scored: { score: number; reasoning: string; observation: string };
}

interface Addressee {
  verified: VerifiedEmail;
  reader: Person | null;
  /** Runs in the same transaction that stores the draft. */
  alsoRecord?(messageId: string): void;
}

/**
 * Drafts an e-mail to a person who fits, for the user to review. Returns its id, or `next` or `stop` for the
 * run.
 */
export async function draftAndQueue(
  work: CampaignWork,
  { verified, reader, alsoRecord, ...found }: Found & Addressee,
): Promise<Verdict<string>> {
  const { candidate, contacts, words, scored } = found;
  const { config, campaign } = work;
  const { score, reasoning, observation } = scored;
  const handle = handleOf(candidate);
  const { email, confidence, method, provider } = verified;
  const besideEmail = withoutThreats(contacts.emails.find((one) => one.email === email)?.beside ?? '');
  // Assigns a new object, so `research` may only be taken from the candidate after this, as
  // happens below. Taken earlier, it would lack both this text and the person's own words.
  candidate.research = { ...candidate.research, besideEmail };
  if (reader?.words) {
    const url = candidate.domain && `https://${candidate.domain}`;
    candidate.research.personEvidence = [{ url, text: reader.words }];
  }
  const { company, location, source, evidence, research } = candidate;
  const written = await draftMessage(
    work,
    { handle, score, outcome: 'draft_failed', what: 'email', to: ` <${email}>` },
    () =>
      writeEmail(work, {
        reader,
        email,
        besideEmail,
        company,
        location,
        source,
        evidence,
        words,
        observation,
        reasoning,
        aboutPerson: research?.personObservations,
      }),
  );
  // A string is the verdict `next` or `stop`; only an object carries a written text.
  if (typeof written === 'string') return written;
  // The model took a while: meanwhile the campaign may have been paused, or the person may have opted out.
  if (config.shouldStop?.()) return 'stop';
  const known = objectionTo(work, { email, reader, candidate });
  if (known) {
    judge(work, handle, known, score);
    return 'next';
  }
  const { subject, body } = written.text;
  // The address fields come from `verified`, since `prospectOf` also serves prospects for whom no
  // address was found.
  const prospect = {
    ...prospectOf(found, reader),
    email,
    emailConfidence: confidence,
    emailMethod: method,
    enrichmentProvider: provider ?? null,
  };
  return fileDraft(work, {
    handle,
    text: `${subject}\n${body}`,
    score,
    reasoning,
    alsoRecord,
    more: { campaignId: campaign.id, accountId: config.emailAccountId, prospect, subject, body },
    entry: {
      type: 'email-draft',
      handle: undefined,
      company: company ?? undefined,
      email,
      subject,
      draft: body,
    },
  });
}

/** `person` is who reads the address, or who runs the business if that is unknown. */
function prospectOf({ candidate, contacts, words, scored }: Found, person: Person | null) {
  const { company, domain, location, source, sourceUrl, evidence, research } = candidate;
  const { score, reasoning, observation } = scored;
  // The candidate's own research is spread last, so its entries win over the three before it if
  // names are equal.
  return {
    name: person?.name,
    role: person?.role,
    company,
    domain,
    phone: candidate.phone || contacts.phone,
    location,
    source,
    sourceUrl,
    research: { evidence, aboutExcerpt: words.slice(0, 1_200), observation, ...research },
    icpScore: score,
    scoreReasoning: reasoning,
  };
}

/** Adds what a person says on their public profile about their work, if the user allows reading it. */
async function withProfile(
  { evidence, sourceUrl }: ProspectCandidate,
  context: ReturnType<typeof researchContext>,
): Promise<string> {
  if (!context.config.linkedinResearch || !/\/\/([\w-]+\.)*linkedin\.com\//i.test(sourceUrl ?? ''))
    return evidence;
  const profile = await fetchPublicProfile(sourceUrl ?? '', context);
  if (!profile) return evidence;
  const line = `LinkedIn: ${[profile.headline, profile.summary].filter(Boolean).join(' — ')}`.slice(0, 300);
  // The profile gets a line of its own, and an empty evidence leaves no blank line before it.
  return [evidence, line].filter(Boolean).join('\n');
}
