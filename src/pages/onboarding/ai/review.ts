// A summary of the agent before its first trial. Each card can be edited in place, with the same questions as
// in the manual set-up.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import {
  AI_PROVIDERS,
  chosenModel,
  hasAccess,
  hasTargeting,
  MODEL_SETTINGS,
  type OnboardingConfig,
  providerOf,
  replaceableAddress,
  SETTINGS,
} from '../../../shared/shared.ts';
import { alertDialog, icon } from '../../kit/kit.ts';
import { type Asked, skillOf, unusable } from '../answers.ts';
import { agentWithTypedUrl, editor } from '../editor.ts';
import { loadModel } from '../model/model.ts';
import { question } from '../questions.ts';
import { type Step, settle } from '../steps.ts';
import { isOpen, keepAllCards, keepCard, openCard, resetCard } from './card-editor.ts';
import { frequencyCard } from './frequency.ts';
import { generating, generatingTitle, isGenerated, startGenerating } from './generating.ts';
import { askedOf, type Card, cardsOf } from './review-cards.ts';

/**
 * How long a flagged card keeps its highlight, in milliseconds.
 */
const FLAGGED_MS = 4000;
/**
 * Not every kind of agent has these settings, so modelCard() keeps only the names found in the
 * settings of the agent's skill.
 */
const PICTURES = ['generateImages', 'imageProvider', 'ollamaImageModel'];

/**
 * Keys of the cards that flag() has already pointed out. Nothing removes a key, so a card with
 * isAskedOnce holds up confirm() once and may then stay empty.
 */
const asked = new Set<string>();
/** The card with a missing value. */
let flagged = '';
/**
 * The pending timer that ends the highlight, kept so that a later flag() can cancel it.
 */
let unflagging: ReturnType<typeof setTimeout> | undefined;
let model: Step;
let draw = () => {};

export interface ReviewOptions {
  /** The step in which the agent's model is chosen. */
  modelStep: Step;
  /** Loads the other agents that can be linked. */
  enter(): void;
  /** Saves the links to other agents; false when that failed. */
  arrange(): Promise<boolean>;
}

/**
 * Keeps the redraw function and the model step in module variables, which edit(), save(), cancel()
 * and the cards read later. It must therefore run before any of them, and a second call replaces
 * both for all of them.
 */
export function reviewStep(redraw: () => void, { modelStep, enter, arrange }: ReviewOptions): Step {
  draw = redraw;
  model = modelStep;
  startGenerating(redraw);
  return {
    key: 'review',
    label: 'Review',
    eyebrow: '✦ AI build · Almost there',
    back: 'Tweak more',
    title: () => generatingTitle() ?? "Here's your agent - looks right?",
    subtitle: () =>
      isGenerated()
        ? "Tweak anything below. When you're happy, we'll log into the platform and run a quick test."
        : undefined,
    body: () => (isGenerated() ? cards() : generating()),
    enter,
    // A getter, so that each read sees the current state: there is no button until generating has
    // finished.
    get next() {
      if (!isGenerated()) return undefined;
      const label = 'Looks good - log me in →';
      return { id: 'ai-confirm-review', label: () => label, press: () => confirm(arrange) };
    },
  };
}

/**
 * Runs the checks in a fixed order and stops with false at the first that fails: unusable entries,
 * cards without a value, then the three steps. The links to other agents are saved only after all
 * of them have passed.
 */
async function confirm(arrange: () => Promise<boolean>): Promise<boolean> {
  const { agent } = editor;
  // Covers the questions of all cards, and comes before keepAllCards() so that no open card is
  // kept while one of them holds an unusable entry.
  if (await hasUnusable(askedOf(agent))) return false;
  keepAllCards();
  const incomplete = cardsOf(agent).find(
    ({ key, missing, value, isAskedOnce }) => missing && !value && !(isAskedOnce && asked.has(key)),
  );
  // An agent can do without communities if it searches globally or has at least one thread
  // address; an empty list of addresses does not count.
  const isOptional = incomplete?.key === 'subreddits' && (agent.useGlobalSearch || agent.threadUrls?.length);
  if (incomplete && !isOptional) {
    flag(incomplete);
    return false;
  }
  // The steps settle one after another, so a failure in "persona" leaves "targeting" and "replies"
  // untouched.
  for (const step of ['persona', 'targeting', 'replies'] as const) {
    if (await settle(step)) continue;
    // Opens the card to which the message refers.
    const whom = cardsOf(agent).find(({ key }) => key === 'icpDescription');
    if (step === 'targeting' && whom && !hasTargeting(agent)) flag(whom);
    return false;
  }
  return arrange();
}

function flag(card: Card): void {
  asked.add(card.key);
  flagged = card.key;
  // Without this, the timer of an earlier flag would end the new highlight too soon: flagged at 0
  // s and again at 3 s, the card would lose it at 4 s instead of 7 s.
  clearTimeout(unflagging);
  unflagging = setTimeout(() => {
    flagged = '';
    draw();
  }, FLAGGED_MS);
  // Comes after `flagged` is set and before the search for the element, because view() adds the
  // class only while drawing.
  edit(card);
  document.querySelector('.flagged')?.scrollIntoView({ block: 'center', behavior: 'smooth' });
}

function edit(card: Card): void {
  openCard(card);
  // The controls of this card belong to the model step, so its state is loaded and its enter() is
  // called here, before they are drawn.
  if (card.key === 'model') {
    loadModel();
    model.enter?.();
  }
  draw();
  const inCard = (what: string) =>
    document.querySelector<HTMLElement>(`[data-show="${card.key}"] :is(${what})`);
  // Two searches, because a single one would return whichever element comes first in the card,
  // even a button above the text field.
  (inCard('input, textarea, select') ?? inCard('button'))?.focus();
}

/**
 * Keeps the card only if its input is accepted; otherwise it stays open with what was typed.
 */
async function save(card: Card): Promise<void> {
  // The model step's own button handler decides here. If that step has no next button, the result
  // is undefined and counts as a refusal.
  if (card.key === 'model' && !(await model.next?.press())) {
    // Only an explicit false from canPress brings up this message; without canPress, the card just
    // stays open.
    if (model.next?.canPress?.() === false) await alertDialog('Verify the connection before saving.');
    return;
  }
  // Looks only at the settings of this card, so a wrong entry in another open card does not block
  // saving.
  if (await hasUnusable(askedOf(editor.agent).filter(({ name }) => card.names.includes(name)))) return;
  keepCard(card);
  draw();
}

/**
 * Resolves to true only after the user has closed the message. The parameter hides the module's
 * set of the same name.
 */
async function hasUnusable(asked: Asked[]): Promise<boolean> {
  const wrong = unusable(editor.agent, asked, editor.typed);
  if (wrong) await alertDialog(wrong);
  return wrong !== undefined;
}

function cancel(card: Card): void {
  resetCard(card);
  // A test that is still running must not change the agent's model after the user has cancelled.
  if (card.key === 'model') loadModel();
  draw();
}

function cards() {
  const { agent } = editor;
  return html`<div class="review" id="ai-review-content">
    ${repeat(
      [...cardsOf(agentWithTypedUrl()), frequencyCard(agent), modelCard(agent)],
      ({ key }) => key,
      (card) => view(card),
    )}
  </div>`;
}

const modelCard = (agent: OnboardingConfig): Card => ({
  key: 'model',
  title: 'AI model',
  names: [
    'aiProvider',
    'apiKey',
    'customBaseUrl',
    ...MODEL_SETTINGS,
    'visionEnabled',
    ...PICTURES.filter((name) => name in SETTINGS[skillOf(agent)]),
  ],
  value: modelOf(agent),
  // Called only while the card is open, so a closed card does not draw the model step.
  controls: () => model.body(),
});

function modelOf(agent: OnboardingConfig) {
  const { aiProvider, customBaseUrl = '' } = agent;
  const provider = providerOf(aiProvider);
  const { name, usualModel } = AI_PROVIDERS[provider];
  if (provider === 'tarvo-ai') return `${usualModel.shown} — free during beta`;
  const elsewhere = replaceableAddress(provider) && customBaseUrl.replace(/^https?:\/\/|\/+$/gi, '');
  const parts = [
    provider === 'ollama' ? `${name} (local)` : name,
    chosenModel(provider, agent).name || usualModel.logged,
    elsewhere,
  ];
  return html`${parts.filter(Boolean).join(' · ')} ${hasAccess(provider, agent) ? nothing : html`<span class="remark bad">(no key)</span>`}`;
}

function view(card: Card) {
  const { key, title, remark, value, missing, isLocked } = card;
  const isEdited = isOpen(card);
  return html`<section class="card ${flagged === key ? 'flagged' : ''} ${isEdited ? 'open' : ''}" aria-label=${title}>
    <header>
      <h3>${title} ${remark ? html`<span class="faint">${remark}</span>` : nothing}</h3>
      ${
        isLocked
          ? html`<span class="badge" data-tip=${isLocked}>locked</span>`
          : isEdited
            ? nothing
            : html`<button type="button" class="button quiet small" data-edit=${key} aria-label="Edit ${title}" @click=${() => edit(card)}>Edit</button>`
      }
    </header>
    <div data-show=${key}>${isEdited ? editing(card) : value || html`<span class="remark bad">${icon('warn')} ${missing}</span>`}</div>
  </section>`;
}

const editing = (card: Card) => html`${controls(card)}
  <footer>
    <button type="button" class="button small" @click=${() => cancel(card)}>Cancel</button>
    <button type="button" class="button small primary" @click=${() => save(card)}>Save</button>
  </footer>`;

/**
 * Falls back to the agent's questions when the card has no controls of its own or they return
 * nothing. Their order is that of askedOf(), not of `names`.
 */
const controls = ({ names, controls: own }: Card) =>
  own?.() ??
  askedOf(editor.agent)
    .filter(({ name }) => names.includes(name))
    .map(question);
