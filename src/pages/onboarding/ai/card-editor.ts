// Changes what a card of the review shows. Everything that is typed belongs to the agent at once, as
// elsewhere in the set-up; "Cancel" brings back what was there.

import {
  type Agent,
  type OnboardingConfig,
  SETTINGS,
  type SettingFacts,
  valueFor,
  withoutEmpty,
} from '../../../shared/shared.ts';
import { isSame, type SettingName, shownValue, skillOf } from '../answers.ts';
import { change, editor } from '../editor.ts';
import { giveUpLook } from '../product.ts';
import { askedOf, type Card } from './review-cards.ts';

/** The open cards, each with the agent's settings from before. */
const open = new Map<string, OnboardingConfig>();

/** What reading another site changes, besides the address. */
const customersOf = ({ icpProfile, icpDescription, dmKeywords, keywords }: OnboardingConfig) =>
  structuredClone({
    icpProfile: icpProfile ?? null,
    icpDescription: icpDescription ?? '',
    dmKeywords: dmKeywords ?? [],
    keywords: keywords ?? [],
  });
let customers: OnboardingConfig = {};

export const isOpen = ({ key }: Card): boolean => open.has(key);

export function openCard({ key, names }: Card): void {
  if (names.includes('productUrl')) {
    takeAddress();
    customers = customersOf(editor.agent);
  }
  open.set(key, structuredClone(Object.fromEntries(names.map((name) => [name, presentValue(name)]))));
}

/** Never undefined: saves leave undefined out, so values that were only tried out would stay stored. */
function presentValue(name: string): unknown {
  const agent: OnboardingConfig = editor.agent;
  const facts = (SETTINGS[skillOf(agent)] as Partial<Record<string, SettingFacts>>)[name];
  if (agent[name] !== undefined) return agent[name];
  if (facts?.ask) return shownValue(agent, { name: name as SettingName, facts, question: facts.ask });
  // Null: whether vision is on then follows from the model.
  if (name === 'visionEnabled') return null;
  return facts ? (valueFor(facts, agent as Agent, name) ?? null) : '';
}

export function keepCard(card: Card): void {
  takeAddress();
  const { agent } = editor;
  const lists = askedOf(agent).filter(({ name }) => card.names.includes(name) && Array.isArray(agent[name]));
  for (const { name, facts, question } of lists) {
    const entries = withoutEmpty(withoutEmpty(agent[name]).map(facts.clean ?? String));
    change({ [name]: question.tidy?.(entries, agent) ?? entries });
  }
  close(card);
}

export function resetCard(card: Card): void {
  if (card.names.includes('productUrl')) {
    editor.typedAddress = undefined;
    giveUpLook();
    if (!isSame(customers.icpProfile, editor.agent.icpProfile)) change(customers);
  }
  change(open.get(card.key) ?? {});
  close(card);
}

function close({ key, names }: Card): void {
  for (const name of names) delete editor.typed[name as SettingName];
  open.delete(key);
}

/** A user who goes on accepts what is in the cards that are still open. */
export function keepAllCards(): void {
  takeAddress();
  open.clear();
}

/** On the review, the address in the box counts, whether its site was read or not. */
export function takeAddress(): void {
  const { typedAddress } = editor;
  if (typedAddress === undefined) return;
  editor.typedAddress = undefined;
  change({ productUrl: typedAddress.trim() });
}
