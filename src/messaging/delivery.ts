// Sends one message, and never twice. Right before the key press that sends it, the gate is asked and the
// message is stored as sent. Only an explicit refusal by the site undoes that. After a crash, a lost
// connection or a page that hangs, nobody knows whether the message arrived, so it stays marked as sent, with
// a note about this.

import type { Page } from 'puppeteer-core';
import { type AgentBrowser, loginPlatform } from '../browser/browser.ts';
import {
  confirmAccount,
  isObjection,
  type Messenger,
  type SendOutcome,
  type SharedPage,
  type Work,
} from '../engine/engine.ts';
import type { Outreach, StoredMessage } from '../outreach/outreach.ts';
import { type Agent, MINUTE, messageOf, siteName, tryOrLog } from '../shared/shared.ts';
import { assertLanguage, assertLoggedIn, SendError } from '../sites/sites.ts';
import { findAgent, type Host } from '../store/store.ts';
import type { Letter } from './letters.ts';
import { type DecisionOptions, queuedDraftDecision } from './policy.ts';

/** Far longer than the slowest site needs to send a message. */
const SENDING_MS = 5 * MINUTE;

/** The note on a message that was sent but never appeared on the page. */
export const unconfirmedNote = ({ unconfirmedText }: Pick<Messenger, 'unconfirmedText'>) =>
  `Sent, but ${unconfirmedText ?? 'we could not confirm it. Check the conversation before sending again.'}`;

export const NO_TEXT = 'This message has no text.';

export const LOGIN_REQUIRED = 'login_required';

export interface DeliveryServices {
  outreach: Outreach;
  browser: Pick<AgentBrowser, 'recycleView' | 'missingLogin'>;
}

export interface DeliveryOptions {
  /** Only send the message if it is still approved. */
  requireApproval: boolean;
  browser: SharedPage;
  /** Contains the gate that must be asked before sending. */
  work: Work;
}

export type Delivery = ReturnType<typeof createDelivery>;

export function createDelivery(host: Host, { outreach, browser }: DeliveryServices) {
  /** Why a message must not be sent at the moment, either automatically or by hand. */
  function refusal(
    { agent, messenger }: Pick<Letter, 'agent' | 'messenger'>,
    message: StoredMessage | null,
    options: Pick<DecisionOptions, 'requireApproval' | 'isByHand'>,
  ): string | undefined {
    const { xSuppression, linkedinSuppression } = host.store.loadDefaults();
    const decision = queuedDraftDecision(message, { ...options, xSuppression, linkedinSuppression });
    if (!decision.allowed) return decision.reason;
    if (!message) return undefined;
    const now = findAgent(host.store, agent.id);
    if (!now) return 'The agent that wrote this is gone.';
    return messenger.refusal?.(now, message);
  }

  /**
   * Why a message must not be sent automatically. If the person already got a first message, only the user
   * can send another one.
   */
  function obstacle(letter: Letter, message: StoredMessage | null, requireApproval?: boolean) {
    const reason = refusal(letter, message, { requireApproval });
    if (reason || !message) return reason;
    if (!message.draft.trim()) return NO_TEXT;
    if (!outreach.wasWrittenTo(message)) return undefined;
    return `Another of your agents has already written to ${letter.messenger.nameOf(message)}.`;
  }

  /** Checked first: when the user is logged out, it looks as if people accept no messages. */
  async function confirmLogin(agent: Agent, page: Page): Promise<void> {
    if (!(await browser.missingLogin(agent, page, 'message'))) return;
    throw new SendError(
      `Not logged in to ${siteName(agent.platform)}. Log in inside Tarvo AI, then send again.`,
      LOGIN_REQUIRED,
    );
  }

  /** Asked after a failure: on a site in another language everything seems to be missing, and to strangers much. */
  async function assertReadable(agent: Agent, page: Page, failure: unknown): Promise<void> {
    const site = loginPlatform(agent.platform);
    if (!site || isObjection(failure)) return;
    if (await assertLanguage(page, agent.platform, site)) {
      throw new Error(`${siteName(agent.platform)} was in another language for a moment. Try again.`);
    }
    await assertLoggedIn(page, site);
  }

  async function deliver(letter: Letter, options: DeliveryOptions): Promise<SendOutcome> {
    const { agent, message, messenger } = letter;
    const { id, draft: text } = message;
    const page = await options.browser.getPaintingAgentPage();
    const work = { ...options.work, page };
    await confirmLogin(agent, page);
    const site = loginPlatform(agent.platform);
    // Checked before the conversation is opened, which rarely shows the own account.
    if (site) {
      const confirm = () => confirmAccount(work, site, work.ownAccount, { mayLeave: true, isOld: true });
      await (messenger.onSite?.(confirm) ?? confirm());
    }
    let isGivenUp = false;
    let undoSending: ((reason: string) => void) | undefined;

    async function release(): Promise<void> {
      const shown = site && (await confirmAccount(work, site, work.ownAccount, { isOld: true }));
      // On some sites, sending needs a second key press or click. The message was already stored as sent at
      // the first one, so its status from before is used.
      const stored = undoSending ? message : outreach.getMessage(id);
      const reason = isGivenUp
        ? 'The browser went on with other work.'
        : (obstacle(letter, stored, options.requireApproval) ??
          (stored?.draft === text ? undefined : 'Draft changed while it was being sent.'));
      if (reason) throw new SendError(reason, 'withheld');
      work.gate.ask();
      if (undoSending) return;
      undoSending = outreach.recordSending(id, {
        finalText: text,
        conversationUrl: page.url(),
        note: unconfirmedNote(messenger),
        // The site may write the account's name differently, so the one in the settings is preferred.
        account: work.ownAccount || shown,
      });
      tryOrLog('a message on file', () => messenger.note?.(agent, message, 'sent'));
      work.gate.onLeaving();
    }

    try {
      return await inTime(messenger.send(work, message, { text, release }), () => {
        isGivenUp = true;
        return browser.recycleView('stalled');
      });
    } catch (error) {
      if (!undoSending) {
        await assertReadable(agent, page, error);
        throw error;
      }
      if (error instanceof SendError && error.isRefused) {
        undoSending(error.code);
        throw error;
      }
      console.warn(`[messages] ${id} is out, as far as anybody can tell: ${messageOf(error)}`);
      return { finalText: text, conversationUrl: page.url(), unconfirmed: true };
    }
  }

  return { refusal, obstacle, confirmLogin, assertReadable, deliver };
}

/**
 * Ends sending that takes too long. If it is still running in the background, it can no longer send anything.
 */
async function inTime<T>(sending: Promise<T>, giveUp: () => Promise<void>): Promise<T> {
  const { promise: late, reject } = Promise.withResolvers<never>();
  const timer = setTimeout(async () => {
    await giveUp().catch(() => {}); // an error here will show up with the next message
    reject(new Error('The page stopped responding.'));
  }, SENDING_MS);
  try {
    return await Promise.race([sending, late]);
  } finally {
    clearTimeout(timer);
  }
}
