// Looks at one person: who they are, whether the user can reach them, and how well they and their company
// fit. If something fails that has nothing to do with them, they stay in the pool.

import { RateLimitError } from '../../browser/browser.ts';
import { hasSecurityThreat, material } from '../../generation/generation.ts';
import type { CandidateDetails, CandidateStatus } from '../../outreach/outreach.ts';
import { assertLanguage, linkedin, SendError } from '../../sites/sites.ts';
import { say } from '../common/common.ts';
import {
  askForFit,
  type FailureKind,
  type Fit,
  fitScale,
  icpText,
  judge,
  POLITICAL_FIELD,
  recordFailure,
  recordUnread,
} from '../prospecting/prospecting.ts';
import { dossier, isMessageable, type Profile } from './dossier.ts';
import { enforceIcpFit, type IcpFitResult } from './fit.ts';
import type { Lead } from './leads.ts';
import { PageBudgetError } from './pages.ts';
import type { OutreachWork } from './settings.ts';

const COMPANY_DAYS = 14;
const NO_FIT = 'Could not establish ICP fit';

/** The result of looking at a person. */
interface Finding {
  status: CandidateStatus;
  /** The outcome that is stored for the person. */
  outcome: string;
  /** The line for the user. */
  line: string;
  details?: Pick<CandidateDetails, 'score' | 'reasoning' | 'actionType' | 'relationship'>;
}

/** The person's new status; undefined when it could not be found out today. */
export async function researchOne(work: OutreachWork, lead: Lead): Promise<CandidateStatus | undefined> {
  const { agentId, outreach, page } = work;
  const { key, name, sourceType } = lead;
  const who = name || key;
  if (sourceType === 'engaged') {
    say(work, `Prioritizing ${who} because your LinkedIn comment agent recently engaged with their post.`);
  }
  say(work, `Reading ${who}'s profile...`);
  const become = outreach.updateLinkedInCandidate;
  become(agentId, key, 'researching');
  let profile: Profile | undefined;
  try {
    profile = await linkedin.readProfile(page, lead.profileUrl);
    if (await assertLanguage(page, work.platform, 'linkedin')) {
      profile = await linkedin.readProfile(page, lead.profileUrl);
    }
    const finding = isBlank(profile) ? 'profile' : await decide(work, lead, profile);
    if (typeof finding === 'string') return leave(work, lead, finding);
    if (!finding) {
      become(agentId, key, 'discovered');
      return undefined;
    }
    const { status, outcome, line, details } = finding;
    say(work, line);
    judge(work, key, outcome, details?.score ?? undefined);
    become(agentId, key, status, { ...details, profile: { ...profile }, researched: true });
    return status;
  } catch (error) {
    // A person whose profile fails twice is dropped. Otherwise the profile would end every run and block
    // everybody after it.
    const isLost = !profile && isAboutPage(error) && recordUnread(work, key);
    become(agentId, key, isLost ? 'unreachable' : 'discovered', { researched: isLost });
    throw error;
  }
}

const isBlank = ({ name, headline, title, about, posts }: Profile) =>
  !name || ![headline, title, about, ...posts].some(Boolean);

/** Drops a person, unless the same thing fails for the next one. */
function leave(work: OutreachWork, { key, name }: Lead, kind: FailureKind): CandidateStatus | undefined {
  const become = (status: CandidateStatus, researched: boolean) => {
    work.outreach.updateLinkedInCandidate(work.agentId, key, status, { researched });
    return status;
  };
  let status: CandidateStatus = 'discovered';
  const mark = () => {
    if (kind === 'profile') {
      say(work, `— ${name || key}: the profile shows nothing.`);
      const isLost = recordUnread(work, key);
      status = become(isLost ? 'unreachable' : 'discovered', isLost);
    } else {
      say(work, `✗ ${name || key} — skipped. ${NO_FIT}`);
      judge(work, key, 'low_score', 0);
      status = become('rejected', true);
    }
  };
  const verdict = recordFailure(work, key, kind, mark, () => become('discovered', false));
  return verdict === 'stop' ? undefined : status;
}

/** True when an error is about the page, not about the account or its allowance. */
const isAboutPage = (error: unknown) =>
  ![PageBudgetError, RateLimitError, SendError].some((kind) => error instanceof kind);

/**
 * Undefined if the user stopped the agent or the model does not answer. `score`: the answer cannot be read;
 * `profile`: the page does not show whether the person can be invited. The company is only read, and the model
 * only called, for people whom the user can reach.
 */
async function decide(
  work: OutreachWork,
  lead: Lead,
  profile: Profile,
): Promise<Finding | FailureKind | undefined> {
  const { agentId, outreach, config, kind } = work;
  const who = lead.name || lead.key;
  const { name, headline, about, roleDesc, company, posts } = profile;
  const { degree, messageAvailable, connectAvailable } = profile;
  if (hasSecurityThreat([name, headline, about, roleDesc, company, ...posts].join('\n'))) {
    const line = `— ${who}: the profile talks to the agent instead of people, skipping.`;
    return { status: 'rejected', outcome: 'prescreen_reject', line };
  }
  if (profile.pendingInvitation) {
    const line = `— ${who}: connection invite already pending, skipping.`;
    return { status: 'pending_invitation', outcome: 'invite_pending', line };
  }
  const isConnected = isMessageable(profile);
  if (!isConnected && config.linkedinPremium && profile.hasUnreadMenu) return 'profile';
  if (!isConnected && !(config.linkedinPremium && connectAvailable)) {
    const [outcome, reason] = config.linkedinPremium
      ? ['connect_unavailable', 'no Connect button on this profile']
      : ['premium_required', 'not a connection and Premium is off'];
    return { status: 'unreachable', outcome, line: `— ${who}: can't reach them (${reason}), skipping.` };
  }

  if (config.shouldStop?.()) return undefined;
  profile.companyInfo = await companyOf(work, who, profile);
  const fit = await scoreProspect(work, dossier(lead, profile));
  if (fit === 'unavailable') return undefined;
  if (fit === 'unreadable') return 'score';
  const { score, reasoning } = { score: fit.score, reasoning: fit.reasoning || NO_FIT };
  if (fit.isPolitical) {
    const line = `— ${who}: what could begin a message is political, skipping.`;
    return { status: 'rejected', outcome: 'sensitive_content', line, details: { score, reasoning } };
  }
  const size = profile.companyInfo?.size;
  const at = profile.company && ` at ${profile.company}${size ? `, ${size}` : ''}`;
  if (score < config.minFitScore) {
    const line = `✗ ${who}${at} — ${score}/100, skipped. ${reasoning}`;
    return { status: 'rejected', outcome: 'low_score', line, details: { score, reasoning } };
  }
  if (outreach.findCrossAgentContact(lead.key, agentId, kind.platform)) {
    const line = `— ${who}: already contacted by another of your agents, skipping.`;
    return { status: 'contacted', outcome: 'already_contacted', line, details: { score, reasoning } };
  }
  const what = isConnected ? 'a direct message' : 'a connection note';
  return {
    status: 'qualified',
    outcome: 'qualified',
    line: `✓ ${who}${at} — ${score}/100, good fit. ${reasoning} Drafting ${what}.`,
    details: {
      score,
      reasoning,
      actionType: isConnected ? 'direct_message' : 'connection_request',
      relationship: { degree, messageAvailable, connectAvailable },
    },
  };
}

/**
 * The company's page, kept for a while since many people share it. Without it, the person is judged by their
 * profile.
 */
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
    if (hasSecurityThreat(`${read.name}\n${read.industry}`)) return undefined;
    const { industry, size } = read;
    // A page that did not load in time is not stored, so it is read again for the next person.
    if (read.name || industry || size) {
      work.outreach.cacheSet(key, { ...read, slug, fetchedAt: new Date().toISOString() });
    }
    const facts = [industry, size].filter(Boolean).join(', ') || 'details unavailable';
    say(work, `Read ${read.name || company || 'the company'}: ${facts}.`);
    return read;
  } catch (error) {
    if (linkedin.isObjection(error)) throw error;
    say(work, `Couldn't read the company page for ${company || 'them'}; scoring on the profile alone.`);
    return undefined;
  }
}

const scoringFor = (
  min: number,
) => `You score how well a LinkedIn prospect fits an ideal customer profile (ICP), on explicit evidence only.
Who wrote or commented in a relevant thread is somebody to look at, and nothing more: the thread does not show that they buy.
What the ICP requires, and what disqualifies, outweighs a shared subject.
Read which roles the ICP really accepts. Many name several personas, and whoever matches one of them meets the requirement. "requiredEvidence" is false only for people who match none, or who clearly do not hold the one role that the ICP demands.
Judge the person and their present company. Where the ICP wants companies of a certain size or kind, somebody at a company that clearly is none of them scores below ${min} however well the role fits. Industry and size are strong signals: weigh them in the reasoning.
${fitScale(min)}
Answer ONLY with JSON: {"score": <0-100>, "reasoning": "<one sentence on how the person fits, and the company where it is known>", "requiredEvidence": true or false, "disqualifierMatched": false or "<the disqualifier>"}
${POLITICAL_FIELD}`;

async function scoreProspect(
  work: OutreachWork,
  about: string,
): Promise<(IcpFitResult & Pick<Fit, 'isPolitical'>) | 'unreadable' | 'unavailable'> {
  const user = `${icpText(work.config)}\n\nProspect:\n${material(about)}\n\nScore this prospect.`;
  const fit = await askForFit(work, { system: scoringFor(work.config.minFitScore), user });
  return typeof fit === 'string' ? fit : { ...enforceIcpFit(fit.answer), isPolitical: fit.isPolitical };
}
