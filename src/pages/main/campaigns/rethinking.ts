// Lets the model choose the sources of a campaign again. The plan is stored at once, and can be undone once.

import { answerTo, type CampaignOverview, type CampaignSettings } from '../../../shared/shared.ts';
import { showSimpleToast } from '../../kit/kit.ts';
import { emailActionError, emailBook } from '../emails/emails.ts';
import { campaignForm, changedElsewhere, storeCampaign } from './edits.ts';

type Plan = Pick<
  CampaignSettings,
  'icpDescription' | 'researchPlanSummary' | 'contactStrategy' | 'discoverySources' | 'localSearchQueries'
>;

/** For each campaign, the plan before and the new one from the model. */
const changed = new Map<string, { before: Plan; after: Plan }>();

/** Not possible if the user has saved another plan since. */
export function canUndoPlan({ id, settings }: CampaignOverview): boolean {
  return JSON.stringify(planOf(settings)) === JSON.stringify(changed.get(id)?.after);
}

export async function rethinkPlan(campaign: CampaignOverview): Promise<void> {
  const { id, settings } = campaign;
  const campaignGoal = campaignForm(campaign).values.goal.trim();
  const agentId = emailBook.agentId ?? '';
  const answer = await answerTo(tarvo.recommendEmailResearchPlan({ agentId, campaignGoal }));
  if (!answer.ok) return emailActionError(answer);
  const { summary, contactStrategy, sources, localSearchQueries } = answer.plan;
  // A local search without search terms finds nobody, and the standard plan has none.
  if (localSearchQueries.length === 0 && sources.some((source) => source.id === 'google-local')) {
    return showSimpleToast('No new plan could be worked out. The campaign keeps the one it has.');
  }
  const [before, after] = [
    planOf(settings),
    planOf({
      sourceMode: 'organic',
      // If the model does not mention the audience, it stays the same.
      icpDescription: summary || settings?.icpDescription,
      researchPlanSummary: summary,
      contactStrategy,
      discoverySources: sources.map((source) => source.id),
      localSearchQueries,
    }),
  ];
  const isStored = await changedElsewhere(id, async () => {
    const isDone = await storeCampaign({ id, settings: after });
    if (isDone) changed.set(id, { before, after });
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
  const settings = changed.get(id)?.before;
  if (!settings) return;
  await changedElsewhere(id, async () => (await storeCampaign({ id, settings })) && changed.delete(id));
}
