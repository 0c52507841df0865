// What an agent did, as rows. An action has no number of its own, so its id comes from what it was: copied
// twice, it is still one row.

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

/** Whose state a file of the data folder holds, if it holds one. */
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

/** The whole entry; what is too long for that loses the ends of its texts, then all but its plain members. */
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
