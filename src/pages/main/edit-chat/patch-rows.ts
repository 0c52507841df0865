// Describes a proposed change of an agent with the names of its settings: "Max replies per day: 5 → 3".

import {
  type AgentPatch,
  type LiveAgent,
  nameInWords,
  SETTINGS,
  type SettingFacts,
  valueFor,
} from '../../../shared/shared.ts';

/**
 * These labels win over those in SETTINGS, and they read as one phrase with the values that textOf
 * gives for the same two names.
 */
const LABELS: Record<string, string> = {
  approvalMode: 'When it finds something',
  reviewDraftCap: 'Pause drafting at',
};
/** If the old value is longer than this, only the new one is shown. */
const SHORT = 60;

const capitalized = (text: string) => text.charAt(0).toUpperCase() + text.slice(1);

export function patchRows(patch: AgentPatch, agent?: LiveAgent): [label: string, value: string][] {
  // Without an agent there are no facts, so the rows have plain labels and only new values.
  const known: Partial<Record<string, SettingFacts>> = (agent && SETTINGS[agent.platform]) ?? {};
  return Object.entries(patch).map(([name, value]) => {
    const facts = known[name];
    // A setting with no label anywhere is shown by its own name in words, with a capital first
    // letter.
    const label = LABELS[name] ?? facts?.ask?.label ?? capitalized(nameInWords(name));
    const after = textOf(name, value, facts);
    const before = agent && facts ? textOf(name, valueFor(facts, agent, name), facts) : '';
    // Old and new are compared as shown text: 5 and 3 give "5 → 3", while equal texts or an old
    // one of 61 characters give only the new value.
    return [label, before && before !== after && before.length <= SHORT ? `${before} → ${after}` : after];
  });
}

/**
 * Arrays must come before objects, or a list would be shown as JSON. A null also counts as an
 * object here and becomes "null".
 */
function textOf(name: string, value: unknown, facts?: SettingFacts): string {
  if (name === 'approvalMode') {
    return value === 'manual' ? 'save it as a draft for review' : 'post it automatically';
  }
  if (name === 'reviewDraftCap') return `${value} unreviewed drafts`;
  if (typeof value === 'boolean') return value ? 'on' : 'off';
  if (Array.isArray(value)) return value.join(', ');
  if (typeof value === 'object') return JSON.stringify(value);
  return facts?.ask?.cards?.find((card) => card.value === value)?.name ?? String(value);
}
