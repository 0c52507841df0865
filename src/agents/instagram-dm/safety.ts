// Skips people whose texts have instructions for the model.

import { hasSecurityThreat, say } from '../common/common.ts';
import { judge } from '../prospecting/prospecting.ts';
import type { InstagramDmWork } from './settings.ts';
import { changeState } from './state.ts';

const KEPT = 50;

/**
 * `texts` are named by their origin, such as `profile_bio`. The author of an unsafe one is not looked at
 * again.
 */
export function isUnsafe(
  work: InstagramDmWork,
  handle: string,
  texts: Record<string, string | null | undefined>,
): boolean {
  for (const [source, text] of Object.entries(texts)) {
    if (!hasSecurityThreat(text ?? '')) continue;
    const reason = 'prompt_injection';
    changeState(work.stateFile, (state) => {
      const threat = { handle, reason, source, at: new Date().toISOString() };
      state.securityThreats = [...state.securityThreats, threat].slice(-KEPT);
    });
    judge(work, handle, reason);
    say(work, `Instagram: skipped @${handle}, unsafe ${source.replaceAll('_', ' ')}.`, 'warn');
    return true;
  }
  return false;
}
