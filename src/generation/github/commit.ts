// A commit in the user's software, as its author describes it.

import type { Ms } from '../../shared/shared.ts';

export interface Commit {
  /** The full hash. Agents store it to remember which commits they wrote about. */
  sha: string;
  /** The first line of the message. */
  message: string;
  /** The rest of the message, without signatures. Absent when nothing is left. */
  details?: string;
  author: string;
  /** When it was committed. Missing if the source does not say. */
  at?: Ms;
}

const TRAILER = /^[A-Z][\w-]+: .*$|^\(cherry picked from .*\)$/i;
const MAX_DETAILS = 1500;

/** The parts of a commit's whole message. */
export function messageParts(whole: string): Pick<Commit, 'message' | 'details'> {
  const [message = '', ...rest] = whole.trim().split('\n');
  // Signatures such as "Co-authored-by" are in the last paragraph, and contain people's names.
  const paragraphs = rest
    .join('\n')
    .trim()
    .split(/\n\s*\n/);
  const isSigned = paragraphs
    .at(-1)
    ?.split('\n')
    .every((line) => TRAILER.test(line.trim()));
  const details = (isSigned ? paragraphs.slice(0, -1) : paragraphs).join('\n\n').slice(0, MAX_DETAILS).trim();
  return { message, ...(details && { details }) };
}
