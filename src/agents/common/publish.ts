// The one way in which a text of an agent goes out, in a run as after the user's approval. It screens what nobody
// has read, keeps the books, so that nobody gets two answers, and has the last word right before the key that
// sends.

import type { LoginPlatform } from '../../browser/browser.ts';
import {
  confirmAccount,
  ownTexts,
  type PageWork,
  type Published,
  type PublishResult,
} from '../../engine/engine.ts';
import { outgoingViolations } from '../../generation/generation.ts';
import { type AgentState, type Iso, type Ms, messageOf } from '../../shared/shared.ts';
import { type Outgoing, SendError } from '../../sites/sites.ts';
import type { StateFile } from './state-file.ts';

/** Longer than typing and sending takes, and than clocks differ. */
const SENDING_MS = 10 * 60_000;

export interface Publishing<State extends AgentState> {
  text: string;
  /** The user has read the text, and answers for what stands in it. */
  isReviewed: boolean;
  /** What the application itself put into it, such as the address of its source. */
  added?: string[];
  /** When an earlier attempt began of which nobody knows what became. */
  firstAttemptAt?: Ms;
  /** Where the agent writes, and as whom. */
  platform: LoginPlatform;
  account?: string;
  changeState: StateFile<State>['changeState'];

  /**
   * Enters right before the text is sent that this was done, as if it had worked: a run that is cut off from
   * then on may have sent it all the same. Gives what takes it back.
   */
  enter(state: State, at: Iso): (state: State) => void;
  /** What else speaks against sending at the last moment; throws it. */
  lastLook?(): Promise<void>;
  /** Types the text and sends it. Throws when it does not stand there in the end. */
  send(outgoing: Outgoing): Promise<Published>;
  /** Looks for a text sent since then, where it would stand. Throws when that cannot be told. */
  find?(since: Ms): Promise<Published | undefined>;
}

/** Failures before anything was typed, such as a page that does not load, are thrown. */
export async function publishOnce<State extends AgentState>(
  work: PageWork,
  publishing: Publishing<State>,
): Promise<PublishResult> {
  const { gate, stateFile } = work;
  const { text, firstAttemptAt, platform, account, changeState, enter, lastLook, send, find } = publishing;
  const violations = publishing.isReviewed
    ? []
    : outgoingViolations(text, {
        allowed: [...ownTexts(work), ...(publishing.added ?? [])],
        // Whoever is named there was held against the post when the text was written.
        answered: text,
        hashtags: true,
      });
  if (violations.length > 0) {
    return { ok: false, error: `Not sent: ${violations.join('; ')}.`, reason: 'held-back' };
  }
  if (firstAttemptAt !== undefined) {
    // A page that cannot be read has shown nothing.
    const earlier = await find?.(firstAttemptAt).catch(() => undefined);
    if (earlier) return { ...earlier, ok: true, alreadyPosted: true };
  }

  let takeBack: ((state: State) => void) | undefined;
  const outgoing: Outgoing = {
    text,
    async release() {
      await confirmAccount(work, platform, account);
      await lastLook?.();
      gate.ask();
      if (takeBack) return;
      gate.onLeaving();
      changeState(stateFile, (state) => {
        takeBack = enter(state, new Date().toISOString());
      });
    },
  };

  try {
    return { ...(await send(outgoing)), ok: true };
  } catch (error) {
    const isSent = takeBack !== undefined;
    if (!isSent && !(error instanceof SendError)) throw error;
    const refusal = {
      ok: false as const,
      error: messageOf(error),
      reason: error instanceof SendError ? error.code : 'failed',
    };
    if (!isSent) return refusal;
    if (!(error instanceof SendError && error.isRefused)) {
      // What was sent may stand there although the page showed nothing of it.
      const found = await lookAgain(find);
      if (found === 'unknown') return { ...refusal, mayBeOut: true };
      if (found) return { ...found, ok: true };
    }
    changeState(stateFile, (state) => takeBack?.(state));
    return refusal;
  }
}

async function lookAgain<State extends AgentState>(
  find: Publishing<State>['find'],
): Promise<Published | undefined | 'unknown'> {
  if (!find) return 'unknown';
  return find(Date.now() - SENDING_MS).catch(() => 'unknown' as const);
}
