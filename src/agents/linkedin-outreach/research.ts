// One person at a time: who they are, whether the user can reach them, and how well they and their company fit.
// Whatever fails on the way without being about them puts them back into the pool.

import { RateLimitError } from '../../browser/browser.ts';
import { hasSecurityThreat, material, oneLine } from '../../generation/generation.ts';
import type { CandidateStatus } from '../../outreach/outreach.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { say } from '../common/common.ts';
import { askForFit, icpText, judge, noteUnread } from '../prospecting/prospecting.ts';
import { enforceIcpFit, type IcpFitResult } from './fit.ts';
import type { Lead } from './leads.ts';
import { PageBudgetError } from './pages.ts';
import type { OutreachWork } from './settings.ts';

const COMPANY_DAYS = 14;
const NO_FIT = 'Could not establish ICP fit';

export type Profile = linkedin.LinkedInProfile & { companyInfo?: linkedin.LinkedInCompany };

/** What became of the person; undefined when nobody could tell today. */
export async function researchOne(work: OutreachWork, lead: Lead): Promise<CandidateStatus | undefined> {
  const { agentId, outreach, config } = work;
  const who = lead.name || lead.key;
  const become = (
    status: CandidateStatus,
    details: Parameters<typeof outreach.updateLinkedInCandidate>[3] = {},
  ) => {
    outreach.updateLinkedInCandidate(agentId, lead.key, status, details);
    return status;
  };
  if (lead.sourceType === 'engaged') {
    say(work, `Prioritizing ${who} because your LinkedIn comment agent recently engaged with their post.`);
  }
  say(work, `Reading ${who}'s profile...`);
  become('researching');
  let isRead = false;
  try {
    const profile = await linkedin.readProfile(work.page, lead.profileUrl);
    isRead = true;
    return await decide(profile);
  } catch (error) {
    // A profile that ends one run after the other would keep everybody behind it waiting.
    const isLost = !isRead && isAboutPage(error) && noteUnread(work, lead.key);
    become(isLost ? 'unreachable' : 'discovered', { researched: isLost });
    throw error;
  }

  async function decide(profile: Profile): Promise<CandidateStatus | undefined> {
    const { name, headline, about, roleDesc, degree } = profile;
    const read = { profile: profile as Profile & Record<string, unknown>, researched: true };
    if (hasSecurityThreat([name, headline, about, roleDesc].join('\n'))) {
      say(work, `— ${who}: the profile talks to the agent instead of people, skipping.`, 'warn');
      judge(work, lead.key, 'prescreen_reject');
      return become('rejected', read);
    }
    if (profile.pendingInvitation) {
      say(work, `— ${who}: connect invite already pending, skipping.`);
      judge(work, lead.key, 'invite_pending');
      return become('pending_invitation', read);
    }
    const isConnected = isMessageable(profile);
    if (!isConnected && !(config.linkedinPremium && profile.connectAvailable)) {
      const reason = config.linkedinPremium
        ? 'no Connect button on this profile'
        : 'not a connection and Premium is off';
      say(work, `— ${who}: can't reach them (${reason}), skipping.`);
      judge(work, lead.key, config.linkedinPremium ? 'connect_unavailable' : 'premium_required');
      return become('unreachable', read);
    }

    profile.companyInfo = await companyOf(work, who, profile);
    const fit = await scoreProspect(work, dossier(lead, profile));
    if (fit === 'unavailable') {
      become('discovered');
      return undefined;
    }
    const { score, reasoning } = fit ?? { score: 0, reasoning: NO_FIT };
    const size = profile.companyInfo?.size;
    const at = profile.company && ` at ${profile.company}${size ? `, ${size}` : ''}`;
    const scored = { ...read, score, reasoning: reasoning || NO_FIT };
    if (!fit || score < config.minFitScore) {
      say(work, `✗ ${who}${at} — ${score}/100, skipped. ${scored.reasoning}`);
      judge(work, lead.key, 'low_score', score);
      return become('rejected', scored);
    }
    if (outreach.findCrossAgentContact(lead.key, agentId, work.kind.platform)) {
      say(work, `— ${who}: already contacted by another of your agents, skipping.`);
      judge(work, lead.key, 'already_contacted', score);
      return become('contacted', scored);
    }
    const what = isConnected ? 'a direct message' : 'a connection note';
    say(work, `✓ ${who}${at} — ${score}/100, good fit. ${reasoning} Drafting ${what}.`);
    judge(work, lead.key, 'qualified', score);
    const { messageAvailable, connectAvailable } = profile;
    return become('qualified', {
      ...scored,
      actionType: isConnected ? 'direct_message' : 'connection_request',
      relationship: { degree, messageAvailable, connectAvailable },
    });
  }
}

/** And neither about the account nor about what it may load. */
const isAboutPage = (error: unknown) =>
  ![PageBudgetError, RateLimitError, SendError].some((kind) => error instanceof kind);

export const isMessageable = ({ degree, messageAvailable }: Partial<Profile>): boolean =>
  degree === '1st' && messageAvailable === true;

/** Many people share a company, so its page is kept for a while. A thin page is no reason to give a person up. */
async function companyOf(
  work: OutreachWork,
  who: string,
  { company, companyUrl }: Profile,
): Promise<linkedin.LinkedInCompany | undefined> {
  const slug = linkedin.companySlug(companyUrl);
  if (!slug) {
    say(work, `No company linked on ${who}'s profile — scoring on the profile alone.`);
    return undefined;
  }
  const key = `li-company:${slug}`;
  const known = work.outreach.cacheGet<linkedin.LinkedInCompany>(key, COMPANY_DAYS);
  if (known) return known;
  say(work, `Reading ${company || 'their company'}'s page to weigh the company against your ICP...`);
  try {
    const read = await linkedin.readCompany(work.page, slug);
    work.outreach.cacheSet(key, { ...read, slug, fetchedAt: new Date().toISOString() });
    const { industry, size } = read;
    const facts = [industry, size].filter(Boolean).join(', ') || 'details unavailable';
    say(work, `Read ${read.name || company || 'the company'}: ${facts}.`);
    return read;
  } catch (error) {
    if (linkedin.isObjection(error)) throw error;
    say(work, `Couldn't read the company page for ${company || 'them'}; scoring on the profile alone.`);
    return undefined;
  }
}

/** What is known of a person, as the model reads it. Lines without a value are left out. */
export function dossier(lead: Lead, profile: Partial<Profile>): string {
  const { company, tenure, companyInfo } = profile;
  const row = (title: string, value: string | undefined) => value && `${title}: ${oneLine(value)}`;
  return [
    `Name: ${oneLine(profile.name || lead.name)}`,
    `Headline: ${oneLine(profile.headline || lead.headline)}`,
    row('Current title', profile.title),
    row('Current company', company && `${company}${tenure ? ` (${tenure})` : ''}`),
    row('Company industry', companyInfo?.industry),
    row('Company size', companyInfo?.size),
    row('Role description', profile.roleDesc),
    row('Location', profile.location),
    row('About', profile.about),
    row('Source role', lead.sourceRole),
    row('Source context', lead.hook),
  ]
    .filter(Boolean)
    .join('\n');
}

const SCORING = `You score how well a LinkedIn prospect fits an ideal customer profile (ICP), on explicit evidence only.
Who wrote or commented in a relevant thread is somebody to look at, and nothing more: the thread does not show that they buy.
What the ICP requires, and what disqualifies, outweighs a shared subject.
Read which roles the ICP really accepts. Many name several personas, and whoever matches one of them meets the requirement. "requiredEvidence" is false only for people who match none, or who clearly do not hold the one role that the ICP demands.
Judge the person and their present company. Where the ICP wants companies of a certain size or kind, somebody at a company that clearly is none of them scores below 55 however well the role fits. Industry and size are strong signals: weigh them in the reasoning.
70 and up is a clear fit, 55 to 69 plausible, below 55 weak.
Answer ONLY with JSON: {"score": <0-100>, "reasoning": "<one sentence on how the person fits, and the company where it is known>", "requiredEvidence": true or false, "disqualifierMatched": false or "<the disqualifier>"}`;

async function scoreProspect(
  work: OutreachWork,
  about: string,
): Promise<IcpFitResult | undefined | 'unavailable'> {
  const user = `${icpText(work.config)}\n\nProspect:\n${material(about)}\n\nScore this prospect.`;
  const fit = await askForFit(work, { system: SCORING, user });
  if (fit === 'unavailable') return fit;
  return fit === 'unreadable' ? undefined : enforceIcpFit(fit.answer);
}
