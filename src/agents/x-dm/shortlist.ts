// One question to the model about everybody who was found: who is clearly nobody for the user? It saves a profile
// visit each, and so it only drops those beyond doubt.

import { oneLine } from '../../generation/generation.ts';
import { say } from '../common/common.ts';
import { askWhomToKeep, judge } from '../prospecting/prospecting.ts';
import type { Candidate } from './candidates.ts';
import type { XDmWork } from './settings.ts';

const MOST_AT_ONCE = 20;

const SYSTEM = `You shortlist X users who may be worth a closer look before somebody writes to them. This is a cheap first pass, not the final score.
Be inclusive: keep everybody who plausibly matches the ICP. Drop only clear mismatches: the wrong industry, brand or company accounts, agencies, recruiters, and obvious bots.
Reply ONLY with JSON, no markdown: {"keep": ["handle", "handle"]}`;

/** Without those whom the model rules out; all of them when it gives no clear answer. */
export async function shortlist(work: XDmWork, found: Candidate[]): Promise<Candidate[]> {
  const asked = found.filter(isKnownByWords).slice(0, MOST_AT_ONCE);
  const rows = asked.map(({ handle, bio, post }) => ({
    handle,
    text: `@${handle} — ${oneLine(bio || post?.text || '').slice(0, 200)}`,
  }));
  const kept = await askWhomToKeep(work, SYSTEM, rows);
  if (kept.length === 0) return found;
  const dropped = asked.filter(({ handle }) => !kept.includes(handle));
  for (const { handle } of dropped) judge(work, handle, 'prescreen_reject');
  if (dropped.length > 0) {
    say(work, `Pre-screen: ${asked.length - dropped.length}/${asked.length} bios look promising.`);
  }
  return found.filter((candidate) => !dropped.includes(candidate));
}

/** Who wrote about the user's subject, or has been answered before, deserves the closer look anyway. */
const isKnownByWords = ({ source, bio, post }: Candidate) =>
  ['followers', 'people', 'timeline'].includes(source) && Boolean(bio || post);
