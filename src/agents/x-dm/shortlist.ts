// One question to the model about everybody who was found: who is clearly nobody for the user? It saves a profile
// visit each, and so it only drops those beyond doubt.

import { isDailyLimit, material, oneLine, readJsonObject } from '../../generation/generation.ts';
import { normHandle } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { judge } from '../prospecting/prospecting.ts';
import type { Candidate } from './candidates.ts';
import type { XDmWork } from './settings.ts';

const MOST_AT_ONCE = 20;

const SYSTEM = `You shortlist X users who may be worth a closer look before somebody writes to them. This is a cheap first pass, not the final score.
Be inclusive: keep everybody who plausibly matches the ICP. Drop only clear mismatches: the wrong industry, brand or company accounts, agencies, recruiters, and obvious bots.
Reply ONLY with JSON, no markdown: {"keep": ["handle", "handle"]}`;

/** Without those whom the model rules out; all of them when it gives no clear answer. */
export async function shortlist(work: XDmWork, found: Candidate[]): Promise<Candidate[]> {
  const asked = found.filter(isKnownByWords).slice(0, MOST_AT_ONCE);
  const kept = asked.length > 0 ? await askWhomToKeep(work, asked) : [];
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

async function askWhomToKeep({ chat, config }: XDmWork, people: Candidate[]): Promise<string[]> {
  const { icpProfile, icpDescription } = config;
  const { expandedDescription, negativeSignals = [] } = icpProfile ?? {};
  const rows = people.map(
    ({ handle, bio, post }, place) =>
      `${place + 1}. @${handle} — ${oneLine(bio || post?.text || '').slice(0, 200)}`,
  );
  const question = [
    `ICP: ${expandedDescription || icpDescription}`,
    ...(negativeSignals.length > 0 ? [`Clear disqualifiers: ${negativeSignals.join('; ')}`] : []),
    'Candidates:',
    material(rows.join('\n')),
  ];
  try {
    const answer = await chat(
      [
        { role: 'system', content: SYSTEM },
        { role: 'user', content: question.join('\n') },
      ],
      config,
    );
    const keep = readJsonObject(answer)?.keep;
    const handles = Array.isArray(keep) ? keep.map(normHandle) : [];
    return people.map(({ handle }) => handle).filter((handle) => handles.includes(handle));
  } catch (error) {
    if (isDailyLimit(error)) throw error;
    return [];
  }
}
