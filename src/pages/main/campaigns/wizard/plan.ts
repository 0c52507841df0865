// The model recommends sources. The user can already choose some meanwhile, and these choices are kept.

import { answerTo, type LiveAgent, type ResearchPlan } from '../../../../shared/shared.ts';
import { SEARCH_SOURCES } from '../discovery.ts';
import type { Wizard } from './state.ts';

const THOUGHTS = [
  'Reading your campaign goal...',
  'Matching it to discovery sources...',
  'Checking which will find the most prospects...',
];
const THOUGHT_MS = 1800;

/** `isOpen` tells whether the wizard is still open. */
export async function recommendPlan(
  wizard: Wizard,
  profile: LiveAgent,
  { draw, isOpen }: { draw(): void; isOpen(): boolean },
): Promise<void> {
  const { values, touched } = wizard;
  // Drops what an earlier recommendation had ticked and keeps what the user selected, so the new
  // plan does not add to the old one.
  values.sources = values.sources.filter((id) => touched.has(id));
  let at = 0;
  const think = () => {
    wizard.status = { text: THOUGHTS[at++ % THOUGHTS.length], look: 'thinking' };
    draw();
  };
  // The interval first fires after THOUGHT_MS, so the first text is set by hand.
  think();
  // Stops itself if the wizard is closed before the answer arrives.
  const thinking = setInterval(() => (isOpen() ? think() : clearInterval(thinking)), THOUGHT_MS);
  const answer = await answerTo(
    tarvo.recommendEmailResearchPlan({ agentId: profile.id, campaignGoal: values.goal.trim() }),
  );
  // Has to come before the final status is set, or a later tick would overwrite it with a thought.
  clearInterval(thinking);
  const plan = answer.ok ? answer.plan : undefined;
  applyPlan(wizard, plan ?? planWithoutModel(profile));
  const { length } = SEARCH_SOURCES;
  // `draw` is not called after this, so showing the result is up to the caller.
  wizard.status = plan
    ? {
        text: `Tarvo AI recommends ${plan.sources.length} of ${length} sources for this goal. Change anything you like.`,
        look: 'good',
      }
    : {
        text: 'Could not reach the model. Every source is available, so pick the ones you want.',
        look: 'bad',
      };
}

/**
 * Merges a plan into the user's choices. The searches must be merged before `wizard.plan` is
 * replaced, because isOwn compares them with the previous plan.
 */
export function applyPlan(wizard: Wizard, plan: ResearchPlan): void {
  const { values, touched } = wizard;
  const found = plan.localSearchQueries;
  // Searches from an earlier plan are replaced; the user's own are kept.
  const isOwn = (search: string) => search.trim() && !wizard.plan?.localSearchQueries.includes(search);
  // If the earlier plan had "gyms in Austin" and the user added "bakeries in Boston", a new plan
  // with "spas in Austin" leaves the bakeries and the spas. An edited suggestion no longer matches
  // and counts as the user's own. A plan without searches changes none.
  if (found.length > 0) values.searches = [...new Set([...values.searches.filter(isOwn), ...found])];
  wizard.plan = plan;
  // Empty reasons are left out, since sourcePicker falls back to the blurb only when a reason is
  // missing.
  wizard.reasons = Object.fromEntries(
    plan.sources.filter(({ reason }) => reason).map(({ id, reason }) => [id, reason]),
  );
  // A source the user has deselected stays off, even if the model recommends it.
  const recommended = plan.sources.map(({ id }) => id).filter((id) => !touched.has(id));
  values.sources = [...new Set([...values.sources, ...recommended])];
  // An empty search shows a field for the first one.
  if (values.sources.includes('google-local') && values.searches.length === 0) values.searches = [''];
}

/**
 * Stands in when the model gives no plan, using the profile's own sources. An empty list counts as
 * none and gives 'product-hunt'. The empty reasons keep these sources from being marked as
 * recommended.
 */
function planWithoutModel({ discoverySources, icpDescription, localSearchQueries }: LiveAgent): ResearchPlan {
  const ids = discoverySources?.length ? discoverySources : (['product-hunt'] as const);
  return {
    summary: icpDescription ?? '',
    sources: ids.map((id) => ({ id, reason: '' })),
    localSearchQueries: localSearchQueries ?? [],
    contactStrategy: '',
  };
}
