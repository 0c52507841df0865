// Publishes one approved text on the agents' own page, and updates all records. Every text of the backlog is
// published here, whatever led to it.

import { type AgentBrowser, RateLimitError } from '../browser/browser.ts';
import {
  type AgentModules,
  type Engine,
  limitReached,
  moduleFor,
  type Published,
  type PublishItem,
  type PublishResult,
  publishText as publishTextOnce,
  type SharedPage,
} from '../engine/engine.ts';
import {
  type Agent,
  type AnswerOf,
  friendlySendError,
  type Ms,
  messageOf,
  platformLabel,
} from '../shared/shared.ts';
import { SendError } from '../sites/sites.ts';
import type { Host } from '../store/store.ts';
import { EMPTY, refused } from './refusals.ts';

export type PublishAnswer = AnswerOf<'execute-backlog-item'>;

export interface PublishingServices {
  modules: AgentModules;
  engine: Pick<Engine, 'workFor' | 'holdAgent' | 'dailyCapFor'>;
  browser: Pick<AgentBrowser, 'missingLogin'>;
  /** Copies the agent's log into the permanent record. */
  persistAgentActivity(agent: Agent): void;
}

export interface Turn {
  /** Provides the agents' page until the text is published. */
  browser: SharedPage;
  /** True when the user asked to publish the text now, false when its planned time has come. */
  isAsked?: boolean;
  /** When they pressed the button, if that was a moment ago. */
  askedAt?: Ms;
  /** Why the text is no longer wanted. Asked right before it is sent. */
  forbids?(): string | undefined;
  /**
   * Called right before the text is sent. From then on it may be published, even if the site does not answer.
   */
  onSending?(): void;
  /** Called when the site refused the text, which is then certainly not published. */
  onRefused?(): void;
}

/** Call it in a job of the run queue. Never rejects. */
export type PublishText = (agent: Agent, item: PublishItem, turn: Turn) => Promise<PublishAnswer>;

export function createPublishing(host: Host, services: PublishingServices): PublishText {
  const { modules, engine, browser } = services;
  const log = (agent: Agent, level: 'info' | 'warn', msg: string) =>
    host.sendLog({ level, msg, agentId: agent.id });

  const publishText: PublishText = async (agent, item, turn) => {
    if (!item.content?.trim()) {
      log(agent, 'warn', 'Draft is empty — nothing to post. Regenerate it or reject it.');
      return EMPTY;
    }
    const cap = engine.dailyCapFor(agent, item);
    if (cap?.reached) {
      const { count, limit, label } = cap;
      const reached = limitReached(cap);
      log(agent, 'warn', `${reached} Skipping until tomorrow's reset.`);
      return { ok: false, reason: 'daily_limit', count, limit, label, error: reached };
    }

    const letGo = engine.holdAgent(agent.id);
    try {
      const answer = await publish(agent, item, turn);
      if (answer.ok) record(agent, item, answer);
      return answer;
    } catch (error) {
      return { ok: false, reason: reasonOf(error), error: friendlySendError(messageOf(error)) };
    } finally {
      services.persistAgentActivity(agent);
      letGo();
      host.emit('agent-status', { agentId: agent.id, running: false, stopping: false });
    }
  };

  async function publish(agent: Agent, item: PublishItem, turn: Turn): Promise<PublishResult> {
    const module = moduleFor(modules, agent.platform);
    if (!module?.publishers) {
      return refused(`${platformLabel(agent.platform)} agents cannot publish this.`);
    }

    const whose = item.context.automatic === true ? '' : ' that you approved';
    log(agent, 'info', `Posting the ${item.type}${whose}: "${item.content.slice(0, 80)}"`);
    const page = await turn.browser.getPaintingAgentPage({ log: (level, msg) => log(agent, level, msg) });
    if (item.context.automatic === true) host.showAgentBrowser(agent.id, null, { switchTab: false });
    else
      host.showAgentBrowser(agent.id, `Posting the ${item.type}…`, {
        switchTab: true,
        askedAt: turn.askedAt,
      });
    const site = await browser.missingLogin(agent, page, 'scheduled-publish');
    if (site) {
      const error = `Not logged in to ${site}. Log in inside Tarvo AI, then retry this item.`;
      log(agent, 'warn', error);
      return { ok: false, reason: 'login_required', error };
    }

    const trigger = turn.isAsked ? 'asked' : 'planned';
    const { forbids, onSending: onLeaving } = turn;
    const { id: textId, _askedAt: plannedAt } = item;
    const work = { ...engine.workFor(agent, { trigger, textId, plannedAt, forbids, onLeaving }), page };
    const result = await publishTextOnce(work, module, item);
    if (!result.ok && !result.mayBeOut) turn.onRefused?.();
    return result;
  }

  /** Records that the text is published, by this attempt or an earlier one. */
  function record(agent: Agent, item: PublishItem, result: Published): void {
    const { id: agentId } = agent;
    log(agent, result.alreadyPosted ? 'warn' : 'info', lineFor(item, result));
    host.emit('scheduled-item-posted', { agentId, itemId: item.id });
  }

  return publishText;
}

function lineFor({ type, context }: PublishItem, { alreadyPosted, postedAt, skipped }: Published): string {
  if (skipped) {
    const who = context.targetCommentAuthor || context.author;
    const whom = who ? `u/${who.replace(/^u\//, '')}` : 'this commenter';
    return `Skipped the Reddit reply because you already responded manually to ${whom}.`;
  }
  if (!alreadyPosted) return `The ${type} is posted.`;
  const when = postedAt ? ` on ${new Date(postedAt).toLocaleString()}` : '';
  return `This ${type} was already posted${when} — an earlier attempt landed but reported failure. Not posting it again.`;
}

/** The reason of a failure, which decides whether the text is tried again, and when. */
function reasonOf(error: unknown): string | undefined {
  if (error instanceof RateLimitError) return 'rate-limited';
  return error instanceof SendError ? error.code : undefined;
}
