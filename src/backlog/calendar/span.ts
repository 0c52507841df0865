// What all events of the calendar share.

import type { Agent } from '../../shared/shared.ts';

/** Both ends included. */
export interface Span {
  from: number;
  to: number;
}

export const isIn = ({ from, to }: Span, ts: number) => ts >= from && ts <= to;

export const nameOf = ({ personaName }: Agent) => personaName || 'Agent';
