// Days and times as the e-mail workspace writes them.

import { DAY } from '../../../shared/shared.ts';
import { dateTimeLabel, localFormat } from '../../kit/kit.ts';

const monthAndDay = localFormat({ month: 'short', day: 'numeric' });

const atNoon = (at: number) => new Date(at).setHours(12, 0, 0, 0);

/**
 * Such as "tomorrow" or "Jul 17". A date without a time is in the user's time zone. Other texts stay
 * unchanged.
 */
export function relativeDay(text: string, now = Date.now()): string {
  if (!text) return '';
  const at = Date.parse(text.length === 10 ? `${text}T12:00` : text);
  if (Number.isNaN(at)) return text;
  const days = Math.round((at - atNoon(now)) / DAY);
  return { 0: 'today', 1: 'tomorrow', [-1]: 'yesterday' }[days] ?? monthAndDay(at);
}

/** The same at the end of a sentence, with its dot. French writes "17 juil." with a dot of its own. */
export function dayAndDot(time: string | number): string {
  const text = typeof time === 'number' ? new Date(time).toISOString() : time;
  return `${relativeDay(text).replace(/\.$/, '')}.`;
}

/** Such as "Thu, Jul 17, 11:00 AM". */
export function momentText(time: string | number): string {
  const at = new Date(time).getTime();
  return Number.isNaN(at) ? '' : dateTimeLabel(at);
}
