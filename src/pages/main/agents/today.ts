// What an agent did today, and its limit.

import { html, nothing, type TemplateResult } from 'lit-html';
import {
  dailyLimit,
  type Iso,
  type LiveAgent,
  type Ms,
  momentOf,
  PLATFORMS,
  platformFacts,
  todayKey,
} from '../../../shared/shared.ts';
import { dayText, numberText, timeOfDay } from '../../kit/kit.ts';
import { type Condition, condition } from '../agent-state.ts';
import { dayCount } from './card-lists.ts';

/** In these conditions the card shows the last run, since the user expects the agent to do something. */
const SHOWS_LAST_RUN = new Set<Condition>(['scheduled', 'resting', 'waiting', 'held']);

export function today(agent: LiveAgent): TemplateResult {
  const { id, state } = agent;
  const { count, limit, label, used, note, lastAt } = usage(agent);
  const idle = SHOWS_LAST_RUN.has(condition(agent)) && !agent.lookAt && agent.idleReason;
  const reached = used !== undefined && used >= 1;
  return html`<div class="today">
    <p>
      <b id="stat-posts-${id}" class=${reached ? 'at-limit' : ''}>${count}</b> <span>/ ${limit} ${label}</span>
      <span class="last">Last action ${lastAction(id, latest(state?.lastActionAt, lastAt))}</span>
    </p>
    ${
      used === undefined
        ? nothing
        : html`<progress id="stat-bar-${id}" class="progress" max="100" value=${Math.min(100, Math.round(100 * used))} aria-label="Used of today's limit"></progress>`
    }
    ${reached ? html`<p id="limit-note-${id}" class="limit-note">Daily limit reached · resets tomorrow</p>` : nothing}
    ${idle && !reached ? html`<p id="idle-${id}" class="count-note last-run" data-tip=${idle}>Last run: ${idle}</p>` : nothing}
    ${note ? html`<p id="warmup-${id}" class="count-note">${note}</p>` : nothing}
  </div>`;
}

const latest = (...times: (Iso | null | undefined)[]) => Math.max(...times.map(momentOf));

/** A time without a date means today. */
function lastAction(id: string, at: Ms) {
  if (!at) return html`<time id="stat-last-${id}">—</time>`;
  const [day, time] = [todayKey(at), timeOfDay(at)];
  const text = day === todayKey() ? time : dayText(day);
  return html`<time id="stat-last-${id}" data-tip="${dayText(day)}, ${time}">${text}</time>`;
}

interface Usage {
  count: string;
  limit: string;
  label: string;
  /** The used share of the limit; 1 means all of it. */
  used?: number;
  note?: unknown;
  lastAt?: Iso | null;
}

/** An agent that both posts and replies shows two counts. There is no single limit for both. */
function usage(agent: LiveAgent): Usage {
  const told = dayCount(agent);
  if (told) {
    const { count, limit } = told;
    return { ...told, count: numberText(count), limit: numberText(limit), used: count / limit };
  }
  const counted = (platformFacts(agent.platform) ?? PLATFORMS['twitter-post']).today;
  const counts = counted.map(({ count }) => (count && agent.state?.[count]) || 0);
  const limits = counted.map((limit) => dailyLimit(agent, limit));
  return {
    count: counts.map(numberText).join('+'),
    limit: limits.map(numberText).join('+'),
    label: counted.map(({ label }) => label).join('+'),
    used: counted.length === 1 ? counts[0] / limits[0] : undefined,
  };
}
