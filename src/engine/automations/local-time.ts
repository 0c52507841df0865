/*
 * Formats a timestamp as short text in the system's locale and time zone.
 */
import type { Ms } from '../../shared/shared.ts';

/** For log lines. */
export function dateAndTime(at: Ms): string {
  return new Date(at).toLocaleString(undefined, { dateStyle: 'medium', timeStyle: 'short' });
}
