// Asks the model once about all people whose headline is known: a profile that is not opened costs no page.

import { isDailyLimit, material, oneLine, POLITICAL, readJsonObject } from '../../generation/generation.ts';
import { several } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { icpText, judge } from '../prospecting/prospecting.ts';
import type { Lead } from './leads.ts';
import type { OutreachWork } from './settings.ts';

const SYSTEM = `You screen people on LinkedIn by their name and the line below it, before anybody opens their profile.
Keep everybody whose title plausibly belongs to the ICP, or to somebody who decides or buys next to it.
Drop clear non-fits: other industries, lead generation, loans, agencies and "DM me" spam, recruiters, students, pure influencers, and titles ${POLITICAL}.
A headline says little: when unsure, keep.
Answer ONLY with JSON: {"keep": [<numbers>]}`;

/** The people who are left after the model has ruled out some; all of them if it gives no clear answer. */
export async function shortlist(work: OutreachWork, leads: Lead[]): Promise<Lead[]> {
  // Authors are left out: they were chosen together with their post.
  const asked = leads.filter(({ headline, sourceRole }) => headline.trim() && sourceRole !== 'author');
  if (asked.length < 2) return leads;
  say(
    work,
    `Skimming ${asked.length} taglines before opening anyone, to avoid wasting time on clear non-fits...`,
  );
  const rows = asked.map(
    ({ name, headline }, index) =>
      `[${index}] ${oneLine(name) || 'Unknown'} — ${oneLine(headline).slice(0, 160)}`,
  );
  const kept = await work
    .chat(
      [
        { role: 'system', content: SYSTEM },
        { role: 'user', content: `${icpText(work.config)}\n\nPeople:\n${material(rows.join('\n'))}` },
      ],
      work.config,
    )
    .then(
      (answer) => keptIn(answer, asked.length),
      (error) => {
        if (isDailyLimit(error)) throw error;
        return undefined;
      },
    );
  if (!kept) return leads;
  const dropped = asked.filter((_, index) => !kept.includes(index));
  for (const { key } of dropped) judge(work, key, 'prescreen_reject');
  const left = leads.filter((lead) => !dropped.includes(lead));
  if (dropped.length > 0) {
    const names = dropped.map(({ name }) => name).filter(Boolean);
    const examples = names.length > 0 ? ` (e.g. ${names.slice(0, 3).join(', ')})` : '';
    say(
      work,
      `${several(left.length, 'tagline')} worth opening; skipped ${dropped.length} that don't fit${examples}.`,
    );
  }
  return left;
}

/**
 * The numbers in the answer. Undefined if any of them is wrong, since people who are dropped do not come
 * back.
 */
function keptIn(answer: string, count: number): number[] | undefined {
  const keep = readJsonObject(answer)?.keep;
  const kept = Array.isArray(keep) ? keep.map((place) => Number(String(place).replace(/[[\]]/g, ''))) : [-1];
  return kept.every((place) => Number.isInteger(place) && place >= 0 && place < count) ? kept : undefined;
}
