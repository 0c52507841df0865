// Converts what an agent did to rows. An action has no id of its own, so its id is a hash of its content. An
// action that is copied twice is still one row.

import { createHash } from 'node:crypto';
import type { StateLogEntry } from '../../../shared/shared.ts';

const STATE_FILE = /^([a-z][a-z-]*)-state-(agent-[\w-]+)\.json$/;
const CONTENT_FIELDS = ['tweet', 'reply', 'comment', 'post', 'text', 'content', 'draft'];
const URL_FIELDS = ['url', 'tweetUrl', 'postUrl', 'permalink', 'sourceUrl', 'targetUrl'];
const LONGEST_CONTENT = 4_000;
const LONGEST_META = 20_000;

export interface LogOwner {
  platform: string;
  agentId: string;
}

/** The agent to which a state file in the data folder belongs; undefined for other files. */
export function ownerOf(file: string): LogOwner | undefined {
  const [, platform, agentId] = STATE_FILE.exec(file) ?? [];
  return platform ? { platform, agentId } : undefined;
}

export function socialRow({ platform, agentId }: LogOwner, entry: StateLogEntry, index: number) {
  const fields = entry as unknown as Record<string, unknown>;
  const first = (names: string[]) =>
    names.map((name) => fields[name]).find((value) => typeof value === 'string' && value) as
      | string
      | undefined;
  const content = (first(CONTENT_FIELDS) ?? '').slice(0, LONGEST_CONTENT);
  const at = fields.at || fields.time || null;
  const what = [agentId, platform, at ?? index, fields.type || '', content.slice(0, 120)].join('|');
  return {
    id: createHash('sha256').update(what).digest('hex').slice(0, 32),
    agent_id: agentId,
    platform,
    type: fields.type || 'action',
    content,
    url: first(URL_FIELDS) ?? null,
    at,
    meta: metaOf(fields),
  };
}

/**
 * The whole entry as JSON. If it is too long, its texts are shortened, and then everything but simple values
 * is dropped.
 */
function metaOf(entry: Record<string, unknown>): string {
  const whole = JSON.stringify(entry);
  if (whole.length <= LONGEST_META) return whole;
  for (const longest of [2_000, 500, 100]) {
    const shorter = JSON.stringify(entry, (_, value) =>
      typeof value === 'string' ? value.slice(0, longest) : value,
    );
    if (shorter.length <= LONGEST_META) return shorter;
  }
  const plain = Object.entries(entry).filter(([, value]) => typeof value !== 'object');
  return JSON.stringify(
    Object.fromEntries(
      plain.slice(0, 50).map(([name, value]) => [name.slice(0, 50), String(value).slice(0, 100)]),
    ),
  );
}
