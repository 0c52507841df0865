// The memory file of each agent. An agent loads it at the beginning of a run and saves it minutes later.
// Corrections and changes that the user makes in between must not be lost.

import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { AgentMemory, FeedbackEntry, LearnedRule, MemoryEntry } from '../../shared/shared.ts';
import { leaveAlone, PARTLY_READABLE, readRecord, writeJson } from '../../store/store.ts';

const KEPT_ENTRIES = 100;
const HOLDS = 'what its agent has learned';

/** What the user taught. */
export interface Learned {
  feedback: FeedbackEntry[];
  rules: LearnedRule[];
}

/** Reads the file again each time. Empty if it is missing or unreadable. Never fails. */
export function loadMemory(memoryFile: string): AgentMemory & Learned {
  const content = readMemory(memoryFile);
  const [entries, feedback, rules] = [content?.entries ?? [], content?.feedback ?? [], content?.rules ?? []];
  const read = {
    entries: withText(entries, 'content'),
    feedback: withText(feedback, 'original'),
    rules: withText(rules, 'text').map((rule) => (rule.evidence ? rule : { ...rule, evidence: [] })),
  };
  const isWhole =
    read.entries.length === entries.length &&
    read.feedback.length === feedback.length &&
    read.rules.length === rules.length;
  if (!isWhole) leaveAlone(memoryFile, ...PARTLY_READABLE);
  return { ...content, version: 1, ...read };
}

/**
 * Saves an agent's entries, the last 100 for each platform. What the user taught is taken from the current
 * file. Returns what was written.
 */
export function saveMemory(memoryFile: string, memory: AgentMemory): AgentMemory & Learned {
  const { feedback, rules, clearedAt = '' } = loadMemory(memoryFile);
  const sorted = memory.entries.filter(({ at }) => at >= clearedAt).sort(byTime);
  const kept = Object.values(Object.groupBy(sorted, ({ platform }) => platform)).flatMap(
    (entries: MemoryEntry[] = []) => entries.slice(-KEPT_ENTRIES),
  );
  const saved = { ...memory, entries: kept.sort(byTime), feedback, rules, ...(clearedAt && { clearedAt }) };
  write(memoryFile, saved);
  return saved;
}

/** The only way to change what the user taught. Reads, changes and writes the file in one step. */
export function changeLearned<T>(memoryFile: string, change: (learned: Learned) => T): T {
  const memory = loadMemory(memoryFile);
  const result = change(memory);
  if (!isDeepStrictEqual(memory, loadMemory(memoryFile))) write(memoryFile, memory);
  return result;
}

/** Deletes some of the corrections. */
export function forgetFeedback(memoryFile: string, isGone: (entry: FeedbackEntry) => boolean): void {
  changeLearned(memoryFile, (learned) => {
    learned.feedback = learned.feedback.filter((entry) => !isGone(entry));
  });
}

/** Deletes everything, even entries that a current run still has in memory. Throws when it cannot write. */
export function clearLearning(memoryFile: string): void {
  const clearedAt = new Date().toISOString();
  write(memoryFile, { version: 1, entries: [], feedback: [], rules: [], clearedAt });
}

/** A new id: the time in milliseconds, and four letters or digits. */
export function newId(): string {
  const random = Math.floor(Math.random() * 36 ** 4);
  return `${Date.now()}-${random.toString(36).padStart(4, '0')}`;
}

function write(memoryFile: string, memory: AgentMemory): void {
  mkdirSync(dirname(memoryFile), { recursive: true, mode: 0o700 });
  readMemory(memoryFile); // detects a file that was not written by this application, and keeps a copy of it
  writeJson(memoryFile, memory);
}

/** The content; undefined for a file that was not written by this application. */
function readMemory(memoryFile: string): Partial<AgentMemory> | undefined {
  const content = readRecord<Partial<AgentMemory>>(memoryFile, HOLDS);
  if (!content || Array.isArray(content.entries)) return content;
  leaveAlone(memoryFile, 'cannot be read', HOLDS);
  return undefined;
}

/** Removes items without a text. */
function withText<T extends object>(list: T[], name: keyof T): T[] {
  return Array.isArray(list) ? list.filter((item) => typeof item?.[name] === 'string') : [];
}

function byTime(a: MemoryEntry, b: MemoryEntry): number {
  return Number(a.at > b.at) - Number(a.at < b.at);
}
