// The agent at a glance, before its first try. What stands on a card is changed there, with the same questions as in
// the set-up by hand.

import { html, nothing } from 'lit-html';
import { repeat } from 'lit-html/directives/repeat.js';
import {
  MODEL_SETTINGS,
  type OnboardingConfig,
  platformFacts,
  SETTINGS,
  type SettingFacts,
  withoutEmpty,
} from '../../../shared/shared.ts';
import { alertDialog, choiceCards, icon, storedLabel } from '../../kit/kit.ts';
import { type SettingName, shownValue, skillOf } from '../answers.ts';
import { change, editor, entered } from '../editor.ts';
import { USUAL_HOURS } from '../finish/schedule.ts';
import { loadModel } from '../model/model.ts';
import { question } from '../questions.ts';
import { type Step, settle } from '../steps.ts';
import { generating, generatingTitle, isGenerated, startGenerating } from './generating.ts';
import { handleOf } from './proposal.ts';
import { askedOf, type Card, cardsOf } from './review-cards.ts';

const FLAGGED_MS = 4000;
const HOURS = [1, 2, 4, 5, 24];

/** Open editors, with what their settings were before. */
const open = new Map<string, OnboardingConfig>();
const asked = new Set<string>();
/** Something is missing here. */
let flagged = '';
let unflagging: ReturnType<typeof setTimeout> | undefined;
let model: Step;
let draw = () => {};

export interface ReviewOptions {
  /** The step on which the agent's model is chosen. */
  modelStep: Step;
  /** Looks who else there is to work with. */
  enter(): void;
  /** Arranges with other agents what the user chose; false when that failed. */
  arrange(): Promise<boolean>;
}

export function reviewStep(redraw: () => void, { modelStep, enter, arrange }: ReviewOptions): Step {
  draw = redraw;
  model = modelStep;
  startGenerating(redraw);
  return {
    ...{ key: 'review', label: 'Review', eyebrow: '✦ AI build · Almost there', back: 'Tweak more' },
    title: () => generatingTitle() ?? "Here's your agent - looks right?",
    subtitle: () =>
      isGenerated()
        ? "Tweak anything below. When you're happy, we'll log into the platform and run a quick test."
        : undefined,
    body: () => (isGenerated() ? cards() : generating()),
    enter,
    get next() {
      if (!isGenerated()) return undefined;
      const label = 'Looks good - log me in →';
      return { id: 'ai-confirm-review', label: () => label, press: () => confirm(arrange) };
    },
  };
}

async function confirm(arrange: () => Promise<boolean>): Promise<boolean> {
  const { agent } = editor;
  open.clear();
  settleAccount();
  const incomplete = cardsOf(entered()).find(
    ({ key, missing, value, isAskedOnce }) => missing && !value && !(isAskedOnce && asked.has(key)),
  );
  const isOptional = incomplete?.key === 'subreddits' && (agent.useGlobalSearch || agent.threadUrls?.length);
  if (incomplete && !isOptional) {
    flag(incomplete);
    return false;
  }
  for (const step of ['persona', 'targeting', 'replies'] as const) {
    if (!(await settle(step))) return false;
  }
  return arrange();
}

/** People also paste the address of their profile. */
function settleAccount(): void {
  const { agent } = editor;
  const { setting } = platformFacts(skillOf(agent))?.account ?? {};
  const typed = setting && agent[setting];
  const handle = handleOf(typed, setting);
  if (setting && handle !== (typed ?? '')) change({ [setting]: handle });
}

function flag(card: Card): void {
  asked.add(card.key);
  flagged = card.key;
  clearTimeout(unflagging);
  unflagging = setTimeout(() => {
    flagged = '';
    draw();
  }, FLAGGED_MS);
  edit(card);
  document.querySelector('.flagged')?.scrollIntoView({ block: 'center', behavior: 'smooth' });
}

function edit({ key, names }: Pick<Card, 'key' | 'names'>): void {
  open.set(key, structuredClone(Object.fromEntries(names.map((name) => [name, presentValue(name)]))));
  if (key === 'model') {
    loadModel();
    model.enter?.();
  }
  draw();
  document.querySelector<HTMLElement>(`[data-show="${key}"] :is(input, textarea, select, button)`)?.focus();
}

/**
 * Never undefined: saves leave that out, and what was tried out in the meantime would stay stored after all.
 */
function presentValue(name: string): unknown {
  const { agent } = editor;
  const facts = (SETTINGS[skillOf(agent)] as Partial<Record<string, SettingFacts>>)[name];
  if (agent[name] !== undefined) return agent[name];
  return facts?.ask ? shownValue(agent, { name: name as SettingName, facts, question: facts.ask }) : '';
}

async function save({ key, names }: Pick<Card, 'key' | 'names'>): Promise<void> {
  if (key === 'model' && !(await model.next?.press())) {
    if (model.next?.canPress?.() === false) await alertDialog('Verify the connection before saving.');
    return;
  }
  if (key === 'account') settleAccount();
  const { agent } = editor;
  const lists = askedOf(agent).filter(({ name }) => names.includes(name) && Array.isArray(agent[name]));
  for (const { name, facts, question } of lists) {
    const entries = withoutEmpty(withoutEmpty(agent[name]).map(facts.clean ?? String));
    change({ [name]: question.tidy?.(entries, agent) ?? entries });
  }
  close(key, names);
}

function cancel({ key, names }: Pick<Card, 'key' | 'names'>): void {
  const before = open.get(key);
  if (before) change(before);
  close(key, names);
}

function close(key: string, names: Card['names']): void {
  for (const name of names) delete editor.typed[name as SettingName];
  if (names.includes('productUrl')) editor.typedAddress = undefined;
  open.delete(key);
  draw();
}

function cards() {
  const { agent } = editor;
  return html`<div class="review" id="ai-review-content">
    ${repeat(
      [...cardsOf(entered()), frequency(agent), modelCard(agent)],
      ({ key }) => key,
      (card) => view(card),
    )}
  </div>`;
}

function frequency(agent: OnboardingConfig): Card {
  const facts = platformFacts(skillOf(agent));
  const isPost = skillOf(agent) === 'reddit-post';
  const hours = isPost ? 24 : agent.postFreqHrs || USUAL_HOURS;
  const every = hours === 24 ? 'Once daily' : `Every ${hours} hour${hours === 1 ? '' : 's'}`;
  const mode = agent.approvalMode === 'manual' ? 'Manual approval (backlog)' : 'Auto-post';
  return {
    ...{ key: 'frequency', title: 'Frequency', names: ['postFreqHrs', 'approvalMode'] },
    value: `${every} · ${facts?.reviewOnly ? 'drafts queue for your review' : mode}`,
    ...(isPost && {
      isLocked: 'Founder posts come out once a day at most. Choose the hour, or one day a week, at the end.',
    }),
  };
}

const modelCard = (agent: OnboardingConfig): Card => ({
  ...{ key: 'model', title: 'AI model', names: ['aiProvider', 'apiKey', 'customBaseUrl', ...MODEL_SETTINGS] },
  value: storedLabel(agent),
});

function view(card: Card) {
  const { key, title, remark, value, missing, isLocked } = card;
  const isOpen = open.has(key);
  return html`<section class="card ${flagged === key ? 'flagged' : ''} ${isOpen ? 'open' : ''}" aria-label=${title}>
    <header>
      <h3>${title} ${remark ? html`<span class="faint">${remark}</span>` : nothing}</h3>
      ${
        isLocked
          ? html`<span class="badge" data-tip=${isLocked}>locked</span>`
          : isOpen
            ? nothing
            : html`<button type="button" class="button quiet small" data-edit=${key} aria-label="Edit ${title}" @click=${() => edit(card)}>Edit</button>`
      }
    </header>
    <div data-show=${key}>${isOpen ? editing(card) : value || html`<span class="remark bad">${icon('warn')} ${missing}</span>`}</div>
  </section>`;
}

const editing = (card: Card) => html`${controls(card)}
  <footer>
    <button type="button" class="button small" @click=${() => cancel(card)}>Cancel</button>
    <button type="button" class="button small primary" @click=${() => save(card)}>Save</button>
  </footer>`;

function controls({ key, names }: Card) {
  const { agent } = editor;
  if (key === 'model') return model.body();
  if (key === 'frequency') return frequencyControls();
  if (key === 'voice') {
    return html`<textarea
      class="input"
      rows="6"
      aria-label="Voice profile"
      .value=${agent.generatedPersona || agent.personaBio || ''}
      @input=${({ target }: InputEvent) => change({ generatedPersona: (target as HTMLTextAreaElement).value })}
    ></textarea>`;
  }
  return askedOf(agent)
    .filter(({ name }) => names.includes(name))
    .map(question);
}

function frequencyControls() {
  const { agent } = editor;
  const hours = HOURS.map((value) => ({
    value: String(value),
    name: value === 24 ? 'Once daily' : `Every ${value} hour${value === 1 ? '' : 's'}`,
  }));
  return html`${choiceCards({
    ...{
      name: 'ai-frequency',
      label: 'How often',
      cards: hours,
      chosen: String(agent.postFreqHrs || USUAL_HOURS),
    },
    choose: (value) => change({ postFreqHrs: Number(value) }),
  })}
  ${
    platformFacts(skillOf(agent))?.reviewOnly
      ? nothing
      : choiceCards({
          ...{ name: 'ai-mode', label: 'What a run does', chosen: agent.approvalMode || 'auto' },
          cards: [
            { value: 'auto', name: 'Auto-post' },
            { value: 'manual', name: 'Manual approval (backlog)' },
          ],
          choose: (mode) => change({ approvalMode: mode as 'auto' | 'manual' }),
        })
  }`;
}
