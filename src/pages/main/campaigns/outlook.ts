// One sentence about what a campaign will do next, or what it is waiting for.

import { type CampaignOverview, several } from '../../../shared/shared.ts';
import { localFormat } from '../../kit/kit.ts';
import { dayAndDot, relativeDay } from '../emails/emails.ts';

const clock = localFormat({ hour: 'numeric', minute: '2-digit' });

/** Such as "tomorrow at 2:00 AM". */
function when(at: number | undefined): string {
  // Without a time, the present moment is used.
  const time = at ?? Date.now();
  return `${relativeDay(new Date(time).toISOString())} at ${clock(time)}`;
}

/**
 * The default covers a missing count, which reads "0 people".
 */
const people = (count = 0) => (count === 1 ? '1 person' : `${count} people`);

export function outlookText({ outlook, source }: Pick<CampaignOverview, 'outlook' | 'source'>): string {
  if (!outlook) return '';
  const { kind, at, count, issues, trouble, crowded } = outlook;
  const isList = source !== 'organic';
  const work = isList ? 'Works through its list' : 'Looks for people';
  // All of these sentences are built on each call, and `kind` then picks one. Each must therefore
  // cope with a missing `at` or `count`, even if its own kind has them; hence the fallbacks to 0.
  const next = {
    paused: 'Waits until you resume automation.',
    review: `Waits for you: ${several(count ?? 0, 'first email')} to review. Then it ${isList ? 'goes on with its list' : 'looks for more people'}.`,
    full: `Has its ${people(count)} of today. Goes on ${when(at)}.`,
    search: `${work} ${when(at)}, or as soon as this computer is on after that.`,
    searching: `${work} now, a few at a time.`,
    'follow-up': `${isList ? 'Its list is worked through' : 'Looks for nobody by itself'}. The next follow-up is due ${dayAndDot(at ?? 0)}`,
    manual: 'Looks for nobody by itself: press "Find prospects".',
    done: 'Its list is worked through.',
  }[kind];
  // At most one addition follows the sentence: rows with issues come before a crowded mailbox, and
  // that before a search without results. With 1 issue the text ends in "needs you.", with 3 in
  // "need you.". An issue count of 0 passes on to the next check.
  if (issues) return `${next} ${several(issues, 'row')} ${issues === 1 ? 'needs' : 'need'} you.`;
  if (crowded) {
    const { mailbox, perDay, last } = crowded;
    return `${next} ${mailbox} sends ${perDay} a day at most, so the last planned email leaves ${dayAndDot(last)}`;
  }
  return trouble ? `${next} The last search brought nobody new.` : next;
}
