// The step that asks for the user's main goal. It decides how the agent spends its time, and the goal of
// every reply.

import { html, nothing } from 'lit-html';
import type { AgentGoal } from '../../../shared/shared.ts';
import { choiceCards } from '../../kit/kit.ts';
import { editor } from '../editor.ts';
import type { Step } from '../steps.ts';

/**
 * One card of the step. Its value is stored as agentGoalKey and its goal as agentGoal.
 */
interface Challenge {
  value: string;
  name: string;
  text: string;
  /**
   * Two cards can share a goal: "Find prospects on social" and "Building a waitlist" both give
   * 'drive-traffic'. The chosen card therefore cannot be worked out from the goal, which is why
   * the key is stored as well.
   */
  goal: AgentGoal;
}

const CHALLENGES: Challenge[] = [
  {
    value: 'launch-product',
    name: 'Launching a product',
    text: "You're about to ship, or just did, and nobody knows yet. The agent builds momentum before and after the launch.",
    goal: 'share-updates',
  },
  {
    value: 'drive-awareness',
    name: 'Drive awareness with engagement',
    text: 'Get known by showing up in the conversations your audience is already having, in your voice, every day.',
    goal: 'build-authority',
  },
  {
    value: 'find-prospects',
    name: 'Find prospects on social',
    text: 'Pull the people who match your customer out of the feed, research them, and open a real conversation.',
    goal: 'drive-traffic',
  },
  {
    value: 'build-waitlist',
    name: 'Building a waitlist',
    text: "You're pre launch and need signups before you ship. The agent drives people to your waitlist and keeps them warm.",
    goal: 'drive-traffic',
  },
  {
    value: 'other',
    name: 'Something else',
    text: "Tell us what you're trying to do and we'll shape the agent around it.",
    goal: 'build-authority',
  },
];
/**
 * Counted after trimming, and required only for "Something else": "ab " has two characters and
 * blocks the button, "abc" is enough.
 */
const MIN_NOTE = 3;

/**
 * Choice and note are kept outside the step, so they survive redraws and visits to other steps.
 * The agent receives them only in press.
 */
let chosen = '';
let note = '';
let draw = () => {};

export function challengeStep(redraw: () => void): Step {
  draw = redraw;
  return {
    key: 'goal',
    label: 'Your Challenge',
    eyebrow: '✦ AI build · Step 2 of 4',
    title: () => "What's your biggest distribution challenge?",
    subtitle: () =>
      'Pick the one that hurts most right now. It decides what your agent spends its time doing.',
    body,
    next: { label: () => 'Continue →', canPress: isAnswered, press },
    // When a set-up is resumed, the goal is already stored.
    enter() {
      // Fills in only what is still empty, so a choice made since the page was opened wins over
      // the stored one.
      chosen ||= editor.agent.agentGoalKey ?? '';
      note ||= editor.agent.agentGoalText ?? '';
    },
  };
}

const isOther = () => chosen === 'other';
const isAnswered = () => chosen !== '' && (!isOther() || note.trim().length >= MIN_NOTE);

function press(): boolean {
  const agentGoalText = note.trim();
  const goal = CHALLENGES.find(({ value }) => value === chosen)?.goal;
  // Key, note and goal are written together, so that they belong to the same choice.
  Object.assign(editor.agent, { agentGoalKey: chosen, agentGoalText, agentGoal: goal });
  // The text of the note is sent only for "Something else". For the other cards, the event just
  // tells whether there is a note.
  tarvo.trackEvent({
    event: 'onboarding_challenge_selected',
    properties: {
      challenge: chosen,
      has_note: agentGoalText !== '',
      ...(isOther() && agentGoalText && { other_note: agentGoalText }),
    },
  });
  return true;
}

/** The goal in the form for the model. */
export function statedGoal(): string {
  const { agentGoalKey = '', agentGoalText } = editor.agent;
  // A stored key without a card is used as it is.
  const label = CHALLENGES.find(({ value }) => value === agentGoalKey)?.name ?? agentGoalKey;
  // For 'find-prospects' with the note "agencies" this gives "Find prospects on social ·
  // agencies". Without a note there is no separator, and without a choice or note the result is
  // empty.
  return [label, agentGoalText].filter(Boolean).join(' · ');
}

function choose(value: string): void {
  chosen = value;
  draw();
  // The field exists only once a card is chosen, so focusing has to come after drawing.
  if (isOther()) document.getElementById('ai-goal-extra')?.focus();
}

const body = () => html`${choiceCards({
  name: 'ai-goal',
  label: 'Your biggest challenge',
  cards: CHALLENGES,
  chosen,
  choose,
})}
  ${chosen ? more() : nothing}`;

const more = () => html`<div class="question">
  <label class="label" for="ai-goal-extra">
    ${isOther() ? 'What are you trying to do?' : html`Anything else you want to add? <span class="faint">(optional)</span>`}
  </label>
  <textarea
    class="input"
    id="ai-goal-extra"
    rows="3"
    placeholder=${
      isOther()
        ? 'We run a local agency and want more inbound leads from LinkedIn.'
        : 'We launch our beta in two weeks. Audience is solo founders who already use Notion.'
    }
    .value=${note}
    @input=${({ target }: InputEvent) => {
      note = (target as HTMLTextAreaElement).value;
      draw();
    }}
  ></textarea>
</div>`;
