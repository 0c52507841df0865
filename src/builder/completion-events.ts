// The usage events about a set-up that was completed.

import { type Agent, type OnboardingConfig, PLATFORMS, providerOf } from '../shared/shared.ts';

export interface UsageEvent {
  event: string;
  properties: Record<string, unknown>;
}

/** `stored` is the agent as it was before the set-up. */
export function completionEvents(
  stored: Agent | undefined,
  agent: Agent,
  payload: OnboardingConfig,
): UsageEvent[] {
  const { platform } = agent;
  const common = {
    platform,
    ai_provider: providerOf(agent.aiProvider),
    topics_count: agent.topics?.length ?? 0,
    keywords_count: agent.keywords?.length ?? 0,
    post_freq_hrs: agent.postFreqHrs || 4,
    approval_mode: agent.approvalMode || 'auto',
    has_github: Boolean(agent.githubEnabled),
    has_web_research: Boolean(agent.webResearchEnabled),
  };
  // A finished agent that is no draft was merely edited: one agent_updated, without trial events.
  // An agent that is still a draft counts as created, even if its onboarding is marked complete.
  if (stored?.onboardingComplete === true && stored.isDraft !== true) {
    return [{ event: 'agent_updated', properties: common }];
  }
  const events: UsageEvent[] = [
    { event: 'agent_created', properties: common },
    ...trialEvents(platform, payload),
  ];
  if (platform === 'email-outreach') {
    const properties = { profile_id: agent.id, has_contact_rules: Boolean(agent.allowRoleAddresses) };
    events.push({ event: 'outreach_profile_setup_completed', properties });
  }
  return events;
}

function trialEvents(platform: Agent['platform'], payload: OnboardingConfig): UsageEvent[] {
  const { trialSkipped, trialNotApplicable, trialExecutionOk, trialReviewCompleted } = payload;
  if (trialSkipped || trialNotApplicable) {
    // When both flags are set, not_applicable wins.
    const reason = trialNotApplicable ? 'not_applicable' : 'user_skipped';
    return [{ event: 'trial_run_skipped', properties: { platform, reason } }];
  }
  const reviewed = trialReviewCompleted === true;
  // With neither a review nor a result, no trial is reported. A trialExecutionOk of false is a
  // result: without a review it yields trial_run_completed with trial_succeeded false.
  if (!reviewed && typeof trialExecutionOk !== 'boolean') return [];
  const executed = trialExecutionOk === true;
  // The one result is reported as a post or a reply by the platform's purpose: a successful run on
  // a posting platform gives trial_post_ok true and trial_reply_ok false. A platform that
  // PLATFORMS lacks counts as replying.
  const posts = PLATFORMS[platform]?.purpose === 'post';
  const properties = {
    platform,
    trial_post_ok: posts && executed,
    trial_reply_ok: !posts && executed,
    trial_review_ok: reviewed,
    trial_succeeded: reviewed || executed,
  };
  return [{ event: 'trial_run_completed', properties }];
}
