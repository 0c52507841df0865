// The model chooses anew where a campaign looks for people. That is stored at once, and one step back undoes it.

import { answerTo, type CampaignOverview, type CampaignSettings } from '../../../shared/shared.ts';
import { emailActionError, emailBook } from '../emails/emails.ts';
import { campaignForm, changedElsewhere, storeCampaign } from './edits.ts';

type Plan = Pick<
  CampaignSettings,
  'icpDescription' | 'researchPlanSummary' | 'contactStrategy' | 'discoverySources' | 'localSearchQueries'
>;

/** What each campaign had before. */
const before = new Map<string, Plan>();

export function canUndoPlan({ id }: CampaignOverview): boolean {
  return before.has(id);
}

export async function rethinkPlan(campaign: CampaignOverview): Promise<void> {
  const { id, settings } = campaign;
  const campaignGoal = campaignForm(campaign).values.goal.trim();
  const agentId = emailBook.agentId ?? '';
  const answer = await answerTo(tarvo.recommendEmailResearchPlan({ agentId, campaignGoal }));
  if (!answer.ok) return emailActionError(answer);
  const { summary, contactStrategy, sources, localSearchQueries } = answer.plan;
  const isStored = await changedElsewhere(id, async () => {
    const isDone = await storeCampaign({
      id,
      settings: {
        // Without a word about the audience, it stays who it is.
        ...(summary && { icpDescription: summary }),
        researchPlanSummary: summary,
        contactStrategy,
        discoverySources: sources.map((source) => source.id),
        localSearchQueries: localSearchQueries ?? [],
      },
    });
    if (isDone) before.set(id, planOf(settings));
    return isDone;
  });
  if (!isStored) return;
  tarvo.trackEvent({
    event: 'outreach_research_plan_applied',
    properties: { campaign_id: id, source_count: sources.length },
  });
}

const planOf = (settings: CampaignSettings | null): Plan => ({
  icpDescription: settings?.icpDescription ?? '',
  researchPlanSummary: settings?.researchPlanSummary ?? '',
  contactStrategy: settings?.contactStrategy ?? '',
  discoverySources: settings?.discoverySources ?? null,
  localSearchQueries: settings?.localSearchQueries ?? [],
});

export async function undoPlan(id: string): Promise<void> {
  const settings = before.get(id);
  if (!settings) return;
  await changedElsewhere(id, async () => (await storeCampaign({ id, settings })) && before.delete(id));
}
