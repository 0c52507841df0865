// Reads settings that a model or another program proposes for an agent. Models write numbers as words, lists
// as sentences, and settings that belong to other kinds of agents; programs make other mistakes. Values that
// can be understood are converted to the form in which they are stored. For the rest, a reason is given.

import { webAddress } from '../handle.ts';
import { accountFacts } from '../platforms.ts';
import type { AgentPatch, OnboardingConfig, PlatformKey } from '../records/records.ts';
import { EVERY_AGENT, RANGES } from './proposable.ts';
import { type SettingFacts, withoutEmpty } from './setting.ts';
import { SETTINGS } from './settings.ts';

export interface ProposedSettings {
  values: AgentPatch;
  /** Reasons by the name of the setting. A list that can be used in part has both a value and a reason. */
  refused: Record<string, RefusedSetting>;
}

export interface RefusedSetting {
  /** Continues a sentence that begins with the name of the setting, such as "must be between 1 and 25". */
  reason: string;
  /** The limit that a number exceeded. */
  nearest?: number;
  /** Agents of this kind do not have such a setting. */
  isUnknown?: true;
}

interface Reading {
  /** The agent as it is. */
  agent?: OnboardingConfig;
  /**
   * For programs, which say exactly what they mean. A value of another type is refused, and numbers may
   * exceed the range that the set-up offers.
   */
  isExact?: boolean;
}

const MAX_ENTRIES = 100;

/** Reads all settings that this kind of agent has. The caller decides which of them may be changed. */
export function readProposed(
  kind: PlatformKey,
  proposed: object,
  { agent = {}, isExact = false }: Reading = {},
): ProposedSettings {
  const known: Record<string, SettingFacts> = { ...EVERY_AGENT, ...SETTINGS[kind] };
  const values: AgentPatch = {};
  const refused: Record<string, RefusedSetting> = {};
  for (const [name, value] of Object.entries(proposed)) {
    const { value: read, ...refusal }: Read = Object.hasOwn(known, name)
      ? readOne({ ...known[name], name }, value, { agent, isExact })
      : { reason: 'is no setting of this agent', isUnknown: true };
    if (read !== undefined) values[name] = read;
    if (refusal.reason) refused[name] = refusal as RefusedSetting;
  }
  return { values, refused };
}

/** What an agent is, whom it speaks for and whom it looks for. */
const DESCRIPTION = ['personaName', 'personaBio', 'productDesc', 'productUrl', 'icpDescription'];

/**
 * Whether a change leaves a setting as it is. Programs and models also fill in the fields that they do not
 * mean. Without its account or its mode, an agent would publish as somebody else, or unread.
 */
export function isNotGiven(kind: PlatformKey, name: string, value: unknown): boolean {
  const given = value ?? '';
  if (typeof given !== 'string' || given.trim()) return false;
  const known: Record<string, SettingFacts> = { ...EVERY_AGENT, ...SETTINGS[kind] };
  return [...DESCRIPTION, accountFacts(kind)?.setting].includes(name) || Boolean(known[name]?.options);
}

type Read = Partial<RefusedSetting> & { value?: unknown };
type Named = SettingFacts & { name: string };

function readOne(facts: Named, value: unknown, reading: Required<Reading>): Read {
  switch (facts.kind) {
    case 'flag':
      return flagIn(value, reading);
    case 'number':
      return numberIn(facts, value, reading);
    case 'list':
      return listIn(facts, value, reading);
    case 'data':
      // Objects are derived from other settings, and cannot be proposed.
      if (!facts.options && typeof facts.unset !== 'string') return { reason: 'cannot be set like this' };
      return textIn(facts, value, reading);
    default:
      return textIn(facts, value, reading);
  }
}

const plain = (value: unknown): string | undefined =>
  typeof value === 'string' || typeof value === 'number' ? String(value).trim() : undefined;

function flagIn(value: unknown, { isExact }: Required<Reading>): Read {
  if (typeof value === 'boolean') return { value };
  const word = isExact ? '' : (plain(value) ?? '');
  if (/^(true|yes|on)$/i.test(word)) return { value: true };
  if (/^(false|no|off)$/i.test(word)) return { value: false };
  return { reason: 'must be true or false' };
}

function numberIn(facts: Named, value: unknown, { isExact }: Required<Reading>): Read {
  const [min, max] = rangeOf(facts, isExact);
  const number = isExact
    ? typeof value === 'object' || value === ''
      ? NaN
      : Number(value)
    : Number.parseFloat((plain(value) ?? '').replace(/(\d),(?=\d{3}\b)/g, '$1'));
  const reason = max === Infinity ? `must be a number from ${min}` : `must be between ${min} and ${max}`;
  if (!Number.isFinite(number)) return { reason };
  if (number < min || number > max) return { reason, nearest: number < min ? min : max };
  return { value: isExact || !Number.isInteger(min) ? number : Math.trunc(number) };
}

function rangeOf({ name, ask, min, max }: Named, isExact: boolean): readonly [number, number] {
  const widest = RANGES[name] ?? [min ?? 1, max ?? Infinity];
  if (isExact) return widest;
  return ask?.range ?? [widest[0], Math.min(widest[1], max ?? Infinity)];
}

function textIn({ name, options, clean, ask }: Named, value: unknown, { isExact }: Required<Reading>): Read {
  const text = value === null ? '' : isExact && typeof value !== 'string' ? undefined : plain(value);
  if (text === undefined) return { reason: 'must be a string' };
  const written = isExact ? String(value ?? '') : text;
  if (!text) return { value: written };
  if (options) {
    const meant = isExact ? written : (clean ?? String)(text.toLowerCase());
    const chosen = options.find((option) => option === meant);
    return chosen === undefined ? { reason: `must be ${eitherOf(options)}` } : { value: chosen };
  }
  const preset = isExact ? undefined : ask?.cards?.find((card) => card.value === text.toLowerCase());
  if (preset) return { value: preset.value };
  const cleaned = name === 'productUrl' ? webAddress(text) : clean ? clean(text) : written;
  return cleaned ? { value: cleaned } : { reason: `cannot be "${text}"` };
}

/** "a or b", "a, b, or c". */
const eitherOf = (options: readonly string[]): string =>
  options.length < 3 ? options.join(' or ') : `${options.slice(0, -1).join(', ')}, or ${options.at(-1)}`;

function listIn(facts: Named, value: unknown, { agent, isExact }: Required<Reading>): Read {
  const given = isExact ? value : entriesIn(value);
  if (!Array.isArray(given) || (isExact && !given.every((entry) => typeof entry === 'string'))) {
    return { reason: 'must be an array of strings' };
  }
  const entries = withoutEmpty(given.map((entry) => plain(entry) ?? '')).slice(0, MAX_ENTRIES);
  const { ask, clean = String, options } = facts;
  const choices = ask?.cards?.map((card) => card.value) ?? options;
  const understood = (entry: string) =>
    choices ? choices.find((choice) => choice === entry.toLowerCase()) : clean(entry);
  const usable = withoutEmpty(entries.map(understood));
  const list = [...new Set(ask?.tidy?.(usable, agent) ?? usable)];
  const wrong = entries.filter((entry) => !understood(entry));
  const reason = wrong.length > 0 ? `cannot hold "${wrong.join('", "')}"` : undefined;
  if (list.length > 0 || entries.length === 0) return { value: list, reason };
  return { reason: reason ?? `cannot hold "${entries.join('", "')}"` };
}

/**
 * The entries of a list that was written as a sentence, or with quotes or bullets around its entries.
 * Addresses may contain commas.
 */
function entriesIn(value: unknown): unknown {
  if (Array.isArray(value)) return value;
  if (typeof value !== 'string') return undefined;
  const entries = value.split(
    /:\/\//.test(value) ? /\n|[,;]?\s+(?=https?:)|,(?=https?:)/ : /[\n,;]|(?: and)? +(?=[#@]\w|\/?r\/)/,
  );
  return entries.map((entry) =>
    entry.replace(/^\s*(?:[-*•]|\d+[.)])\s+/, '').replace(/^\s*(["“])(.*)["”]\s*$/, '$2'),
  );
}
