// Drafts the campaign's next e-mail for people who have not answered for long enough. Covers all campaigns,
// each with its own settings, whichever one the run is for.

import { isDailyLimit, llmStatsForEntry } from '../../generation/generation.ts';
import { logFailure, messageOf, several } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { resolveCampaignConfig } from './campaign-config.ts';
import type { CandidateResearch } from './candidate.ts';
import { rememberedWords } from './dossier.ts';
import { type CampaignWork, type EmailWork, LIMITS } from './settings.ts';
import { domainOf } from './sources/sources.ts';
import { writeEmail } from './writing.ts';

type DueFollowUp = ReturnType<EmailWork['emails']['dueFollowUps']>[number];

interface Research extends CandidateResearch {
  evidence?: string;
  observation?: string;
  aboutExcerpt?: string;
}

/**
 * The result for one follow-up. `silent`: the model did not answer. `left`: the follow-up is no longer
 * wanted.
 */
type Outcome = 'drafted' | 'unusable' | 'silent' | 'left';

/**
 * `work` has the settings of the profile. Returns the number of new drafts. Starts no further one once
 * `isLate`.
 */
export async function draftDueFollowUps(work: EmailWork, isLate = () => false): Promise<number> {
  const { config, emails, agentId } = work;
  if (config.followUpEnabled === false) return 0;
  let drafts = 0;
  const unanswered: DueFollowUp[] = [];
  for (const due of emails.dueFollowUps(agentId, LIMITS.followUpsTried)) {
    const isOver = drafts === LIMITS.followUpsPerCycle || unanswered.length === LIMITS.modelSilences;
    if (isOver || isLate() || config.shouldStop?.()) break;
    const outcome = await draftOne(work, due);
    if (outcome === 'drafted') drafts++;
    if (outcome === 'unusable') putOff(work, due);
    if (outcome === 'silent') {
      emails.putOffUnanswered(due);
      unanswered.push(due);
    }
    // The model works, so the e-mails that it did not answer are the problem. They are tried again later.
    else for (const one of unanswered.splice(0)) putOff(work, one);
  }
  if (drafts > 0) say(work, `${several(drafts, 'follow-up draft')} queued for review.`);
  return drafts;
}

/** Tries the follow-up again on a later day. In every run, it would block all others. */
function putOff(work: EmailWork, due: DueFollowUp): void {
  work.emails.putOffFollowUp(due);
  if (due.tries + 1 !== LIMITS.followUpTriesTold) return;
  const name = due.prospect_name || due.email;
  say(
    work,
    `The follow-up to ${name} could not be written ${LIMITS.followUpTriesTold} times. It is tried again each day. You may want to write to them yourself.`,
    'warn',
  );
}

async function draftOne(work: EmailWork, due: DueFollowUp): Promise<Outcome> {
  const { emails, emit, agentId } = work;
  const { campaign_id: campaignId, prospect_id: prospectId, next_step_index: step, email } = due;
  const campaign = emails.getCampaign(campaignId);
  if (!campaign) return 'left';
  say(work, `Follow-up ${step} due for ${due.prospect_name || email}...`);
  const own: CampaignWork = { ...work, ...resolveCampaignConfig(work, campaign), campaign };
  const letter = await write(own, due);
  if (letter === 'silent') return letter;
  if (!letter) return 'unusable';
  // While the model wrote, the user may have stopped the campaign, or the person may have answered.
  if (work.config.shouldStop?.() || emails.getCampaign(campaignId)?.status !== 'active') return 'left';
  if (emails.replyProtection(email, campaignId) || emails.isSuppressed(email)) return 'left';

  const { subject, body } = letter;
  let messageId: string;
  try {
    messageId = emails.insertDraft({
      campaignId,
      agentId,
      prospectId,
      accountId: emails.successorOf(due.account_id)?.id ?? own.config.emailAccountId,
      sequenceStep: step,
      parentMessageId: due.id,
      stepHint: due.next_prompt_hint,
      subject,
      bodyText: body,
    });
  } catch (error) {
    logFailure('a follow-up that is open already', error);
    return 'left';
  }
  emit('action', {
    type: 'email-followup-draft',
    email: email ?? undefined,
    step,
    subject,
    draft: body,
    messageId,
    at: new Date().toISOString(),
    ...llmStatsForEntry(work.config),
  });
  emit('outreach-email-updated', { messageId, status: 'pending_review' });
  return 'drafted';
}

async function write(work: CampaignWork, due: DueFollowUp) {
  const { subject, next_prompt_hint: promptHint } = due;
  const priorThread = threadTo(work, due);
  try {
    return await writeEmail(work, recipientOf(work, due), { priorThread, subject, promptHint });
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    say(work, `${messageOf(error)} The follow-up stays due.`, 'warn');
    return 'silent';
  }
}

/** All e-mails that the person has got so far, oldest first, so that the next one repeats nothing. */
function threadTo(
  { emails }: Pick<EmailWork, 'emails'>,
  { id, subject }: Pick<DueFollowUp, 'id' | 'subject'>,
) {
  const bodies: string[] = [];
  for (let message = emails.getMessage(id); message; ) {
    const sent = message.sent_at && `(sent on ${dayOf(new Date(message.sent_at))})\n`;
    bodies.unshift(`${sent ?? ''}${message.body_text}`);
    message = message.parent_message_id ? emails.getMessage(message.parent_message_id) : null;
  }
  return `Subject: ${subject}\n\n${bodies.join('\n\n')}\n\n(today is ${dayOf(new Date())})`;
}

/** Dates are always in English here. The model writes the follow-up in the language of the first e-mail. */
const dayOf = (date: Date) => date.toLocaleDateString('en-GB', { dateStyle: 'full' });

/** The recipient as `writeEmail` needs it, from what was stored about them on an earlier day. */
export function recipientOf(
  { emails }: Pick<EmailWork, 'emails'>,
  prospect: Pick<DueFollowUp, 'email' | 'prospect_name' | 'company' | 'domain' | 'research_json'> & {
    location?: string | null;
    source?: string | null;
    prospect_reasoning?: string | null;
  },
) {
  const research: Research = JSON.parse(prospect.research_json || '{}');
  const { prospect_name: name, company, domain, location, source } = prospect;
  // What the business itself says about a person is certain. Everything else is hearsay.
  const isHearsay = research.personEvidence?.some(({ url }) => url && domainOf(url) !== domain);
  return {
    email: prospect.email,
    besideEmail: research.besideEmail,
    reader: name ? { name, role: null, isHearsay } : null,
    company,
    location,
    source: source ?? null,
    evidence: research.evidence ?? '',
    words: rememberedWords(emails, domain) || (research.aboutExcerpt ?? ''),
    observation: research.observation ?? '',
    reasoning: prospect.prospect_reasoning ?? '',
    aboutPerson: research.personObservations,
  };
}
