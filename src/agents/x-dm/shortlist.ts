// Asks the model whom the user clearly has no use for. This saves opening their profiles, and drops only
// clear cases.

import { oneLine, POLITICAL } from '../../generation/generation.ts';
import { say } from '../common/common.ts';
import { askWhomToKeep, judge } from '../prospecting/prospecting.ts';
import type { Candidate } from './candidates.ts';
import type { XDmWork } from './settings.ts';

const MAX_AT_ONCE = 20;

const SYSTEM = `You shortlist X users who may be worth a closer look before somebody writes to them. This is a cheap first pass, not the final score.
Be inclusive: keep everybody who plausibly matches the ICP. Drop only clear mismatches: the wrong industry, brand or company accounts, agencies, recruiters, obvious bots, and whoever's line is ${POLITICAL}.
Reply ONLY with JSON, no markdown: {"keep": ["handle", "handle"]}`;

/** The people who are left after the model has ruled out some; all of them if it gives no clear answer. */
export async function shortlist(work: XDmWork, found: Candidate[]): Promise<Candidate[]> {
  const asked = found.filter(isKnownByWords).slice(0, MAX_AT_ONCE);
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

/**
 * True for people who can be judged by what they wrote. Those who wrote about the user's subject, or were
 * answered before, are looked at anyway.
 */
const isKnownByWords = ({ source, bio, post }: Candidate) =>
  ['followers', 'people', 'timeline'].includes(source) && Boolean(bio || post);
