// Messages to people, from the draft to the sent message. The user reviews them. Approved ones are sent one
// at a time, or by the user by hand. A message to the wrong person, or sent twice, cannot be undone, so one
// that may have arrived is never sent again.

import type { AgentBrowser } from '../browser/browser.ts';
import type { AgentModules, Engine, TimedJob } from '../engine/engine.ts';
import type { RecordFeedback } from '../generation/generation.ts';
import type { Outreach } from '../outreach/outreach.ts';
import type { Handlers } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import { createDelivery } from './delivery.ts';
import { createFinding } from './finding.ts';
import { createLetters } from './letters.ts';
import { createOpenMessage } from './open-message.ts';
import { createReview } from './review.ts';
import { createSendQueue } from './send-queue.ts';
import { createSending } from './sending.ts';
import { createStanding } from './standing.ts';

export interface MessagingOptions {
  modules: AgentModules;
  engine: Engine;
  browser: AgentBrowser;
  outreach: Outreach;
  recordFeedback: RecordFeedback;
  /** The user has paused automation. */
  isPaused(): boolean;
  /** Puts a text on the user's clipboard. */
  copyText(text: string): Promise<void>;
}

export interface Messaging {
  /** Tells a newly loaded page which messages are being sent. */
  tellSends(): void;
  handlers: Handlers;
  jobs: TimedJob[];
}

export function createMessaging(host: Host, options: MessagingOptions): Messaging {
  const { modules, engine, browser, outreach, recordFeedback, copyText } = options;
  const letters = createLetters(host, { outreach, modules });
  const delivery = createDelivery(host, { outreach, browser });
  const byHand = createOpenMessage(host, {
    outreach,
    letters,
    delivery,
    engine,
    browser,
    recordFeedback,
    copyText,
    beginUserBrowserSession: engine.beginUserBrowserSession,
    endUserBrowserSession: engine.endUserBrowserSession,
  });
  const queue = createSendQueue(host, {
    outreach,
    letters,
    delivery,
    engine,
    endOpenMessage: byHand.end,
    mayGoOn: () => !options.isPaused() && !byHand.isOpen(),
  });
  return {
    tellSends: queue.tellSends,
    jobs: [{ name: 'messages', at: '* * * * *', run: queue.goOn }],
    handlers: {
      ...createReview(host, {
        outreach,
        letters,
        recordFeedback,
        inHand: queue.inHand,
        queuedIds: queue.queuedIds,
        endOpenMessage: byHand.end,
      }),
      ...createSending(host, { outreach, letters, queue, isLegacy: browser.legacy }),
      ...byHand.handlers,
      ...createFinding(host, options),
      ...createStanding(host, { outreach, engine }),
    },
  };
}
