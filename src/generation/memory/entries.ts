// The texts that an agent wrote.

import type { AgentMemory, MemoryEntry } from '../../shared/shared.ts';
import { oneLine } from '../one-line.ts';
import { newId } from './file.ts';

export type NewEntry = Pick<MemoryEntry, 'platform' | 'type' | 'content'> & { context?: string };

const ABOUT_THE_PRODUCT =
  /\b(launch(es|ed|ing)?|ship(s|ped|ping)?|releas(es?|ed|ing)|features?|featur(ed|ing)|updat(es?|ed|ing))\b/i;

/** Adds an entry to the given memory and returns it. The caller has to save the memory. */
export function addEntry<Memory extends AgentMemory>(
  memory: Memory,
  { platform, type, content, context = '' }: NewEntry,
): Memory {
  memory.entries.push({
    id: newId(),
    platform,
    type,
    category: categoryOf(type, context),
    content,
    context,
    at: new Date().toISOString(),
  });
  return memory;
}

/** The latest entries for this platform in any of the categories. */
export function getByCategory(
  memory: AgentMemory,
  platform: string,
  categories: MemoryEntry['category'][],
  limit: number,
): MemoryEntry[] {
  const found = memory.entries.filter(
    (entry) => entry.platform === platform && categories.includes(entry.category),
  );
  return found.slice(-limit);
}

/** The entries, one line each; empty when there are none. */
export function formatForPrompt(entries: MemoryEntry[]): string {
  return entries.map(({ at, content }) => `[${at.slice(0, 10)}] ${oneLine(content)}`).join('\n');
}

function categoryOf(type: string, context: string): MemoryEntry['category'] {
  if (type === 'github-post') return 'github-update';
  if (type === 'reply') return 'reply';
  return type === 'post' && ABOUT_THE_PRODUCT.test(context) ? 'product-update' : 'opinion';
}
