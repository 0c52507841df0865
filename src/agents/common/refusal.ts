import type { PublishResult } from '../../engine/engine.ts';
import { SendError } from '../../sites/sites.ts';

/** What speaks against sending before anything was typed is an answer; every other failure is thrown. */
export async function orRefusal(send: () => Promise<PublishResult>): Promise<PublishResult> {
  try {
    return await send();
  } catch (error) {
    if (!(error instanceof SendError)) throw error;
    return { ok: false, error: error.message, reason: error.code };
  }
}
