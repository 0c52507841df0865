// For messages that the user sends by hand. Opens the person's conversation on the agents' page, copies the
// text to the clipboard, and on some sites detects when the message is sent. Until then, the user has the
// page.

import { setTimeout as pause } from 'node:timers/promises';
import type { AgentBrowser, UserBrowserSession, UserSessions } from '../browser/browser.ts';
import type { Engine, OpenComposer, SendOutcome } from '../engine/engine.ts';
import type { RecordFeedback } from '../generation/generation.ts';
import type { Outreach, StoredMessage } from '../outreach/outreach.ts';
import {
  type AnswerOf,
  accountOf,
  asSentence,
  friendlyPageError,
  type Handler,
  MINUTE,
  type Ms,
  messageOf,
  siteName,
  tryOrLog,
} from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Delivery } from './delivery.ts';
import type { Letter, Letters } from './letters.ts';

/** Longer than the run queue's pause between two items. */
const TURN_MS = 8_000;
const LOOK_EVERY_MS = 3_000;
/** As long as the user can have the page. */
const WATCH_MS = 12 * MINUTE;
const LOAD_MS = 30_000;

const BUSY = 'An agent is using the browser right now — try again in a moment.';

export interface OpenMessageServices extends UserSessions {
  outreach: Outreach;
  letters: Letters;
  delivery: Pick<Delivery, 'refusal' | 'confirmLogin' | 'assertReadable'>;
  engine: Pick<Engine, 'isAtWork' | 'workFor'>;
  browser: Pick<
    AgentBrowser,
    'getPaintingAgentPage' | 'restAgentPage' | 'withAnyPage' | 'showUserView' | 'legacy'
  >;
  recordFeedback: RecordFeedback;
  /** Puts a text on the user's clipboard. */
  copyText(text: string): Promise<void>;
}

type Answer = AnswerOf<'open-prospect-in-browser'>;

interface Open {
  messageId: number;
  session: UserBrowserSession;
}

export function createOpenMessage(host: Host, services: OpenMessageServices) {
  const { outreach, letters, delivery, engine, browser, recordFeedback } = services;
  let open: Open | undefined;
  /** Messages whose page is being opened, by id. */
  const opening = new Map<number, Promise<Answer>>();

  /** Ends sending by hand. With a message's id, only if that message is open. */
  function end(reason: string, messageId?: number): void {
    if (!open || (messageId !== undefined && messageId !== open.messageId)) return;
    const { session } = open;
    open = undefined;
    services.endUserBrowserSession(reason, session);
  }

  const scoreOf = ({ handle, platform, account_key, agent_id }: StoredMessage) =>
    outreach.getProspect(handle, platform, account_key, agent_id)?.score ?? null;

  async function openProfile({ agent, message, messenger }: Letter): Promise<Answer> {
    const url = messenger.profileUrl(message);
    if (!url) return { ok: false, error: `${siteName(agent.platform)} profile URL is missing` };
    const page = await browser.showUserView();
    host.showAgentBrowser(agent.id, messenger.nameOf(message), { askedAt: Date.now(), userOn: 'user' });
    await page.goto(url, { waitUntil: 'domcontentloaded', timeout: LOAD_MS });
    return { ok: true };
  }

  async function openDm(letter: Letter): Promise<Answer> {
    const { agent, message, messenger } = letter;
    const refusal =
      messenger.refusal?.(agent, message, true) ??
      delivery.refusal(letter, unsent(message), { isByHand: true });
    if (refusal) return { ok: false, error: asSentence(refusal) };
    if (engine.isAtWork()) return { ok: false, error: BUSY };

    const who = messenger.nameOf(message);
    const askedAt = Date.now();
    const session = services.beginUserBrowserSession({
      agentId: agent.id,
      label: `Sending a DM — ${message.handle}`,
    });
    const opened: Open = { messageId: message.id, session };
    open = opened;
    // While runs are paused, the session is refused, but the page is free and can be used.
    const isOurs = () => open === opened && (!session.done || session.refused === true);
    try {
      // The queue for sending messages uses the same page.
      const turn = session.ready.then(() => true);
      if (!(await Promise.race([turn, pause(TURN_MS, false)])) || !isOurs()) throw new Error(BUSY);
      const page = await browser.getPaintingAgentPage();
      host.showAgentBrowser(agent.id, who, { askedAt, userOn: 'agent' });
      await delivery.confirmLogin(agent, page);
      const work = { ...engine.workFor(agent, { trigger: 'asked' }), page };
      const composer = await messenger.openComposer(work, message).catch(async (error) => {
        await delivery.assertReadable(agent, page, error);
        throw error;
      });
      browser.restAgentPage();
      await services.copyText(message.draft);
      host.trackEvent('dm_draft_opened', {
        agent_id: agent.id,
        platform: agent.platform,
        score: scoreOf(message),
        had_cross_agent_warning: Boolean(message.cross_agent_warning),
      });
      host.sendLog({ level: 'info', msg: composer.hint, agentId: agent.id });
      if (composer.watch && message.status !== 'sent') void watch(letter, composer, () => open === opened);
      return composer.mode ? { ok: true, mode: composer.mode, ready: true } : { ok: true };
    } catch (error) {
      if (open === opened) open = undefined;
      services.endUserBrowserSession('open-failed', session);
      if ((error as { code?: string }).code === 'waiting_for_follow_back') {
        messenger.note?.(agent, message, 'waits');
        outreach.setFollowWait(message.id);
      }
      // The draft may have been rewritten because the person has written something new, so the page reloads
      // it.
      host.emit('outreach-updated', { agentId: agent.id, messageId: message.id });
      return { ok: false, error: friendlyPageError(messageOf(error)) };
    }
  }

  /**
   * A second click returns the result of the first one. A second session would take the page away from the
   * first.
   */
  function openOnce(letter: Letter): Promise<Answer> {
    const { id } = letter.message;
    const answer = opening.get(id) ?? openDm(letter).finally(() => opening.delete(id));
    opening.set(id, answer);
    return answer;
  }

  async function watch(letter: Letter, { watch }: OpenComposer, isWanted: () => boolean): Promise<void> {
    const { agent, message, messenger } = letter;
    for (const until: Ms = Date.now() + WATCH_MS; isWanted(); await pause(LOOK_EVERY_MS)) {
      if (Date.now() > until) {
        const who = messenger.nameOf(message);
        const msg = `Stopped watching for the DM to ${who} — use "Mark as sent" if you sent it.`;
        host.sendLog({ level: 'info', msg, agentId: agent.id });
        return end('watch-expired', message.id);
      }
      const outcome = await look(watch);
      if (outcome && isWanted()) return record(letter, outcome);
    }
  }

  /** Checks whether the message was sent. Undefined when the page cannot be read. */
  async function look(watch: OpenComposer['watch']): Promise<SendOutcome | undefined> {
    try {
      return await (watch && browser.withAnyPage(watch));
    } catch {
      return undefined;
    }
  }

  function record({ agent, message, messenger }: Letter, outcome: SendOutcome): void {
    const { finalText, conversationUrl } = outcome;
    const { id: messageId, handle, draft } = message;
    const agentId = agent.id;
    end('dm-sent', messageId);
    outreach.setStatus(messageId, 'sent', { finalText, conversationUrl, account: accountOf(agent) });
    tryOrLog('a message on file', () => messenger.note?.(agent, message, 'sent'));
    if (finalText !== draft) {
      recordFeedback(agentId, {
        platform: agent.platform,
        action: 'edited',
        original: draft,
        final: finalText,
        context: `@${handle}`,
      });
    }
    host.trackEvent('dm_sent', { agent_id: agentId, platform: agent.platform, detection: 'auto' });
    host.emit('outreach-updated', { agentId, messageId, status: 'sent' });
    const at = new Date().toISOString();
    host.emit('dm-sent-detected', { agentId, messageId, handle, sentText: finalText, at });
    const msg = `DM to ${messenger.nameOf(message)} sent — marked in your outreach history.`;
    host.sendLog({ level: 'info', msg, agentId });
  }

  const handler: Handler<'open-prospect-in-browser'> = async ({ agentId, messageId, target }) => {
    if (browser.legacy) return { ok: false, error: 'Not available in legacy browser mode' };
    try {
      const letter = letters.letter(agentId, messageId);
      return await (target === 'dm' ? openOnce(letter) : openProfile(letter));
    } catch (error) {
      return { ok: false, error: friendlyPageError(messageOf(error)) };
    }
  };

  return { end, isOpen: () => open !== undefined, handlers: { 'open-prospect-in-browser': handler } };
}

/** The user may open a message that was already sent, to check it. */
const unsent = (message: StoredMessage): StoredMessage => ({ ...message, status: 'approved' });
