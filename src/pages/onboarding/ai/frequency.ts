// The texts and controls of the review about how often the agent runs, and what it does in a run.

import { html, nothing } from 'lit-html';
import { type OnboardingConfig, platformFacts, several } from '../../../shared/shared.ts';
import { choiceCards } from '../../kit/kit.ts';
import { skillOf } from '../answers.ts';
import { change, editor } from '../editor.ts';
import { USUAL_HOURS } from '../finish/schedule.ts';
import { HOURS } from './proposal.ts';
import type { Card } from './review-cards.ts';

const MODES = [
  { value: 'auto', name: 'Auto-post' },
  { value: 'manual', name: 'Manual approval (backlog)' },
];

/**
 * Zero counts as not set, too.
 */
const hoursOf = ({ postFreqHrs }: OnboardingConfig) => postFreqHrs || USUAL_HOURS;
/**
 * An empty mode is shown as auto-post. settingsOf stores an empty one when the model proposed
 * 'auto'.
 */
const modeOf = ({ approvalMode }: OnboardingConfig) => approvalMode || 'auto';
const every = (hours: number) => (hours === 24 ? 'Once daily' : `Every ${several(hours, 'hour')}`);

/**
 * For 'reddit-post', the card shows 24 hours whatever is stored, and is locked. For the other
 * skills it shows the stored hours, or the usual ones.
 */
export function frequencyCard(agent: OnboardingConfig): Card {
  const isPost = skillOf(agent) === 'reddit-post';
  // Agents that are always reviewed ignore the stored mode here, and controls offers them no
  // choice of it.
  const mode = isReviewed(agent)
    ? 'drafts queue for your review'
    : MODES.find(({ value }) => value === modeOf(agent))?.name;
  return {
    key: 'frequency',
    title: 'Frequency',
    names: ['postFreqHrs', 'approvalMode'],
    controls,
    value: `${every(isPost ? 24 : hoursOf(agent))} · ${mode}`,
    ...(isPost && {
      isLocked: 'Founder posts come out once a day at most. Choose the hour, or one day a week, at the end.',
    }),
  };
}

const isReviewed = (agent: OnboardingConfig) => platformFacts(skillOf(agent))?.reviewOnly === true;

/**
 * Reads the agent anew at each call, so the chosen cards follow what change has just stored.
 * Choice cards work with strings, so hours are converted in both directions: 4 becomes "4" for the
 * card and 4 again for the agent.
 */
function controls() {
  const { agent } = editor;
  return html`${choiceCards({
    name: 'ai-frequency',
    label: 'How often',
    chosen: String(hoursOf(agent)),
    cards: HOURS.map((hours) => ({ value: String(hours), name: every(hours) })),
    choose: (value) => change({ postFreqHrs: Number(value) }),
  })}
  ${
    isReviewed(agent)
      ? nothing
      : choiceCards({
          name: 'ai-mode',
          label: 'What a run does',
          cards: MODES,
          chosen: modeOf(agent),
          choose: (mode) => change({ approvalMode: mode as 'auto' | 'manual' }),
        })
  }`;
}
