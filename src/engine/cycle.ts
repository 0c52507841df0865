// The steps of a run: checks whether the run makes sense, lets the agent work, and handles its errors.

import { setTimeout as pause } from 'node:timers/promises';
import { fileURLToPath } from 'node:url';
import type { Page } from 'puppeteer-core';
import type { AgentBrowser } from '../browser/browser.ts';
import { effectiveAi, isDailyLimit } from '../generation/generation.ts';
import { AUTO_SENDING_PAUSE_MS } from '../outreach/outreach.ts';
import {
  type Agent,
  draftsCap,
  type EmitAgentEvent,
  friendlyRunError,
  HOUR,
  type LogLevel,
  MINUTE,
  PUBLIC_PLATFORMS,
  runMode,
  tryOrLog,
} from '../shared/shared.ts';
import { isForUser } from '../sites/sites.ts';
import type { Host } from '../store/store.ts';
import type { AgentModule, UnfinishedTask } from './contract/module.ts';
import type { RunOptions, TriggerType } from './contract/run-options.ts';
import type { Work, WorkDesk, WorkOptions } from './contract/work.ts';
import { jitterMs, skipReason } from './humanlike-timing.ts';
import { isLoginMissing, tellingLastPage } from './last-page.ts';
import { QUEUE_FULL } from './publishing/publishing.ts';
import { usedUpQuota } from './quota.ts';
import { type RunReport, recordModelCall, whyNothing } from './run-report.ts';
import type { SharedPage } from './turn.ts';

/** A run of an agent that only writes drafts. It opens the page itself if it needs one. */
export type RunDraftCycle = (
  agentId: string,
  agent: Agent,
  options: Pick<WorkOptions, 'onModelCall'> & {
    emit: EmitAgentEvent;
    shouldStop(): boolean;
    browser: SharedPage;
  },
) => Promise<{ drafts?: number; atCap?: boolean; skipped?: string }>;

/**
 * How long runs rely on another one that met no network. Where a company allows only some sites, theirs may be among
 * them.
 */
const STAYS_OFFLINE = 10 * MINUTE;
/** How quickly a waiting run notices that it was cancelled. */
const STEP_MS = 1_000;

export interface CycleServices {
  browser: Pick<AgentBrowser, 'legacy' | 'ensureBrowserRunning' | 'missingLogin'>;
  workFor: WorkDesk['workFor'];
  runDraftCycle: RunDraftCycle;
  /** Why the agent's model will certainly give no answer; undefined if it may. */
  findModelTrouble(agent: Agent): Promise<unknown>;
  handleRateLimit(agentId: string): void;
  /** The agent's task needs further runs. */
  continueLater(agentId: string, task: UnfinishedTask): void;
  /** Agents whose last run met no network, with what had started it. */
  offline: Map<string, TriggerType | undefined>;
  /** For testing the watchdog: makes a run hang for this many milliseconds, or for ever. */
  testHang?: string;
}

export interface Cycle {
  agent: Agent;
  module: AgentModule;
  options: RunOptions;
  emit: EmitAgentEvent;
  report: RunReport;
  /** Gives the agents' page for the duration of the run. */
  browser: SharedPage;
  /** Whether the run has used that page. */
  usedBrowser: boolean;
  shouldStop(): boolean;
}

/** A slow model may need minutes for each of several answers in a row. */
const followModel =
  ({ emit, report }: Pick<Cycle, 'emit' | 'report'>) =>
  (failure?: unknown) => {
    emit('alive', {});
    recordModelCall(report, failure);
  };

export function createCycle(host: Host, services: CycleServices) {
  const { browser } = services;

  async function work(cycle: Cycle): Promise<void> {
    const { agent, module, options, emit } = cycle;
    const log = (level: LogLevel, msg: string) => emit('log', { level, msg });

    if (await isModelUsedUp(cycle)) return;
    if (skips(cycle) || (await isModelAway(cycle))) return;
    if (runMode(agent) === 'review' && PUBLIC_PLATFORMS.has(agent.platform)) return draft(cycle);
    if (services.testHang && !host.packaged) await hang(services.testHang, log);

    if (!options.force) {
      const reason = fullQueue(cycle);
      if (reason) {
        cycle.report.blockReason = reason;
        return log('info', reason);
      }
      const jitter = jitterMs(agent);
      if (jitter > 0) {
        log('info', `Cadence jitter: waiting ${Math.round(jitter / 1000)}s before run.`);
        for (let left = jitter; left > 0 && !cycle.shouldStop(); left -= STEP_MS) {
          await pause(Math.min(left, STEP_MS));
        }
      }
    }
    if (cycle.shouldStop()) return;

    const { runCycle, runWithoutBrowser } = module;
    if (runWithoutBrowser) {
      const open = async () => {
        const page = await openPage(cycle);
        showBrowser(cycle);
        return page;
      };
      return runModule(cycle, (work) => runWithoutBrowser({ ...work, openPage: open }));
    }
    const page = await openPage(cycle);
    if (cycle.usedBrowser) {
      const site = await browser.missingLogin(agent, page, 'agent-run');
      if (site) {
        emit('status', 'needs-login');
        return log('warn', `Not logged in to ${site}. Please log in inside Tarvo AI.`);
      }
    }
    if (cycle.shouldStop()) return;
    showBrowser(cycle);
    if (!runCycle) throw new Error('This agent only drafts for review.');
    try {
      await tellingLastPage(agent, { emit, page }, () =>
        runModule(cycle, (work) => runCycle({ ...work, page })),
      );
    } catch (error) {
      if (!isLoginMissing(error)) throw error;
    }
  }

  async function openPage(cycle: Cycle): Promise<Page> {
    const log = (level: LogLevel, msg: string) => cycle.emit('log', { level, msg });
    log('info', 'Launching browser...');
    await browser.ensureBrowserRunning();
    const page = await cycle.browser.getPaintingAgentPage({ log });
    cycle.usedBrowser = !browser.legacy;
    return page;
  }

  /** A scheduled run does not switch the user's tab. Users who want to watch can open the browser tab. */
  const showBrowser = ({ agent, options }: Cycle) =>
    host.showAgentBrowser(agent.id, null, {
      switchTab: options.force ?? false,
      askedAt: options.askedAt,
    });

  /** Whether the run only keeps a pause, so that the agent looks less like a machine. */
  function skips({ agent, options, emit, report }: Cycle): boolean {
    const isAsking = runMode(agent) === 'review' && PUBLIC_PLATFORMS.has(agent.platform);
    const reason = options.force || isAsking ? undefined : skipReason(agent);
    if (!reason) return false;
    report.blockReason = reason;
    report.isSkipped = true;
    emit('log', { level: 'info', msg: reason });
    return true;
  }

  async function isModelAway({ agent, emit, report }: Cycle): Promise<boolean> {
    report.modelFailure = await services.findModelTrouble(agent);
    if (report.modelFailure === undefined) {
      // After trouble with its model, it was asked for a word.
      if (agent.wayOut === 'model') report.answers++;
      return false;
    }
    const msg = `${whyNothing(report).note} This run ends before the browser opens.`;
    emit('log', { level: 'warn', msg });
    emit('status', 'idle');
    return true;
  }

  async function isModelUsedUp({ agent, emit, report }: Cycle): Promise<boolean> {
    if (effectiveAi(host, agent).aiProvider !== 'tarvo-ai') return false;
    const quota = await usedUpQuota(host.session);
    if (!quota) return false;
    report.modelUsedUp = true;
    const [used, cap] = [quota.used.toLocaleString(), quota.cap.toLocaleString()];
    emit('log', {
      level: 'warn',
      msg: `Tarvo AI daily limit reached (${used}/${cap} tokens). Stopping this run before opening the browser. The agent will check again next run.`,
    });
    emit('status', 'idle');
    return true;
  }

  async function draft({ agent, options, emit, report, shouldStop, browser }: Cycle): Promise<void> {
    const onModelCall = followModel({ emit, report });
    const result = await services.runDraftCycle(agent.id, agent, { emit, shouldStop, browser, onModelCall });
    const { drafts, atCap, skipped } = result;
    report.drafts += Number(drafts) || 0;
    if (skipped === 'cap') report.blockReason = QUEUE_FULL;
    host.trackEvent('draft_run_completed', {
      agent_id: agent.id,
      platform: agent.platform,
      drafts_created: drafts || 0,
      at_cap: atCap === true || skipped === 'cap',
      is_manual: options.force ?? false,
    });
    emit('status', 'idle');
  }

  /** Checked here already: the agent itself would only notice after the browser was started. */
  function fullQueue({ agent, module, options }: Cycle): string | undefined {
    if (options.prospectsOverride || options.threadOverride) return undefined;
    const cap = draftsCap(agent);
    const waiting =
      tryOrLog('drafts that wait for review', () => module.outreach?.waitingForReview?.(agent.id)) ?? 0;
    return waiting >= cap
      ? `${waiting} drafts already waiting for review (cap ${cap}). Pausing discovery until you work through them.`
      : undefined;
  }

  async function runModule(cycle: Cycle, run: (work: Work) => Promise<unknown>): Promise<void> {
    const { agent, module, options, emit, report, shouldStop } = cycle;
    const { id: agentId, platform } = agent;
    const onStall = (label: string) =>
      emit('log', { level: 'warn', msg: `Browser slow/unresponsive (${label}).`, stall: true });
    const forbids = () => (shouldStop() ? STOPPED : undefined);
    const work = services.workFor(agent, {
      options,
      emit,
      shouldStop,
      trigger: 'run',
      forbids,
      onStall,
      onModelCall: followModel({ emit, report }),
    });
    const keepForReview: Work['keepForReview'] = (draft) => {
      const isKept = work.keepForReview?.(draft) ?? false;
      if (isKept) report.drafts++;
      return isKept;
    };

    const before = module.outreach?.draftedToday(agentId) ?? 0;
    await run({ ...work, keepForReview });
    if (!module.outreach) return;

    const today = module.outreach.draftedToday(agentId);
    report.drafts += Math.max(0, today - before);
    const counts = { drafts_queued: today - before, total_today: today };
    if (platform === 'email-outreach') {
      host.trackEvent('email_agent_cycle_completed', { agent_id: agentId, ...counts });
    } else {
      host.trackEvent('dm_agent_cycle_completed', { agent_id: agentId, platform, ...counts });
    }
    tryOrLog('task for several runs', () => {
      const task = shouldStop() ? undefined : module.outreach?.unfinished?.(agentId, work.stateFile);
      if (task) services.continueLater(agentId, task);
    });
  }

  function fail({ agent, emit, report }: Cycle, error: unknown): void {
    const { id: agent_id, platform } = agent;
    const { name, stack, message } = (error ?? {}) as Partial<Error>;
    if (isDailyLimit(error)) {
      report.modelUsedUp = true;
      const msg = 'Tarvo AI daily limit reached. Stopping this run. The agent will check again next run.';
      emit('log', { level: 'warn', msg });
      emit('status', 'idle');
    } else if (name === 'RateLimitError') {
      report.rateLimited = true;
      const site = (error as { platform?: string }).platform || 'platform';
      const msg = `Rate limited by ${site} — pausing for ${AUTO_SENDING_PAUSE_MS / HOUR}h and reducing frequency`;
      emit('log', { level: 'warn', msg });
      emit('status', 'idle');
      services.handleRateLimit(agent_id);
      host.trackEvent('rate_limit_hit', { agent_id, platform });
    } else if (isForUser(error)) {
      emit('held-back', { reason: error.message, wayOut: report.wayOut ?? 'site' });
      emit('log', { level: 'warn', msg: error.message });
      emit('status', 'idle');
    } else {
      report.failure = { error, message: message || String(error || 'unknown_error') };
      emit('log', { level: 'error', msg: `Agent error: ${friendlyRunError(report.failure.message)}` });
      emit('status', 'idle');
      host.trackEvent('agent_run_failed', {
        agent_id,
        platform,
        error_name: name || 'Error',
        error_stack_head: firstFrames(stack),
      });
    }
  }

  /** What looks like a broken site, an empty one or a login page was none of these. */
  function blameNetwork({ agent, options, emit, report }: Cycle): void {
    services.offline.set(agent.id, options.triggerType);
    // A login that was missing before is still missing.
    if (report.loggedOut && agent.loggedIn !== false) emit('status', 'running');
    Object.assign(report, { loggedOut: false, failure: undefined, found: null });
    Object.assign(report, {
      wayOut: undefined,
      lookAt: undefined,
      strangePage: undefined,
      modelFailure: undefined,
    });
    const isOver = options.force && !agent.schedulerOn;
    const next = isOver ? 'Run the agent again' : 'The agent goes on';
    report.blockReason = `There is no internet connection. ${next} when it is back.`;
    emit('log', { level: 'warn', msg: report.blockReason });
    emit('status', 'idle');
  }

  let offlineAt = Number.NEGATIVE_INFINITY;

  /** A failure is reported and ends the run. */
  return async (cycle: Cycle): Promise<void> => {
    services.offline.delete(cycle.agent.id);
    // After another run met no network, this one need not wait for minutes until it finds out, too.
    const isStillOffline = Date.now() - offlineAt < STAYS_OFFLINE && !(await host.hasNetwork());
    try {
      if (!isStillOffline) await work(cycle);
    } catch (error) {
      fail(cycle, error);
    }
    if (isStillOffline) return blameNetwork(cycle);
    if (!metNobody(cycle.report) || (await host.hasNetwork())) return;
    offlineAt = Date.now();
    blameNetwork(cycle);
  };
}

/** Whether the run met a site that showed nothing, or a model that never answered. */
const metNobody = ({ failure, loggedOut, found, answers, modelFailure }: RunReport) =>
  failure !== undefined || loggedOut || found?.scraped === 0 || (modelFailure !== undefined && answers === 0);

const STOPPED = 'Not sent: this agent was stopped meanwhile, or asks first now.';

const ROOT = new URL('../../', import.meta.url);

/**
 * Leaves out the error's message, which can contain people's texts and addresses, and the user's name in file
 * paths.
 */
function firstFrames(stack = ''): string {
  const inside = stack.replaceAll(ROOT.href, '').replaceAll(fileURLToPath(ROOT), '');
  const frames = inside.split('\n').filter((line) => /^\s+at /.test(line));
  return frames
    .slice(0, 3)
    .map((line) => line.trim())
    .join(' | ')
    .slice(0, 500);
}

async function hang(setting: string, log: (level: LogLevel, msg: string) => void): Promise<void> {
  const ms = Number(setting);
  if (ms > 0) {
    log('warn', `[test] hanging this run for ${ms}ms.`);
    await pause(ms);
  } else {
    log('warn', '[test] hanging this run forever.');
    await new Promise(() => {});
  }
}
