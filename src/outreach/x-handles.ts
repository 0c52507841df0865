// Normalises X handles for the tables in this folder.

import { normHandle } from '../shared/shared.ts';

export const normalize = normHandle;

export function valid(handle: unknown): boolean {
  return /^[a-z0-9_]{1,15}$/.test(normalize(handle));
}
