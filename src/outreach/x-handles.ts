// X handles as all relationship tables keep them.

import { normHandle } from '../shared/shared.ts';

export const normalize = normHandle;

export function valid(handle: unknown): boolean {
  return /^[a-z0-9_]{1,15}$/.test(normalize(handle));
}
