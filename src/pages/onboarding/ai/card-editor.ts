// Edits a card of the review. As everywhere in the set-up, typed values are stored in the agent immediately;
// "Cancel" restores the earlier ones.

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
import { cancelSiteRead } from '../product.ts';
import { askedOf, type Card } from './review-cards.ts';

/** The open cards, each with the earlier settings of the agent. */
const open = new Map<string, OnboardingConfig>();

/** The settings that change together with the site's address. */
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

/**
 * Never undefined: undefined values are left out when the agent is saved, so that temporary values would stay
 * stored.
 */
function presentValue(name: string): unknown {
  const agent: OnboardingConfig = editor.agent;
  const facts = (SETTINGS[skillOf(agent)] as Partial<Record<string, SettingFacts>>)[name];
  if (agent[name] !== undefined) return agent[name];
  if (facts?.ask) return shownValue(agent, { name: name as SettingName, facts, question: facts.ask });
  // Null means that it depends on the model whether the agent looks at pictures.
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
    cancelSiteRead();
    if (!isSame(customers.icpProfile, editor.agent.icpProfile)) change(customers);
  }
  change(open.get(card.key) ?? {});
  close(card);
}

function close({ key, names }: Card): void {
  for (const name of names) delete editor.typed[name as SettingName];
  open.delete(key);
}

/** If the user continues, the values in cards that are still open are accepted. */
export function keepAllCards(): void {
  takeAddress();
  open.clear();
}

/** On the review, the typed address is used, even if its site was not read. */
export function takeAddress(): void {
  const { typedAddress } = editor;
  if (typedAddress === undefined) return;
  editor.typedAddress = undefined;
  change({ productUrl: typedAddress.trim() });
}
