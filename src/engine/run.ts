// One run of one agent, however it was started. Keeps its record, and takes the browser away if the run
// hangs.

import { randomUUID } from 'node:crypto';
import { type AgentBrowser, loginPlatform, type NavAbortStreak } from '../browser/browser.ts';
import {
  type Agent,
  type Ms,
  platformChannel,
  platformLabel,
  RUNNABLE_PLATFORMS,
  runMode,
  tryOrLog,
} from '../shared/shared.ts';
import { changeAgent, findAgent, type Host } from '../store/store.ts';
import type { Activity, RunContext } from './activity/activity.ts';
import type { AtWork } from './at-work.ts';
import type { Automations } from './automations/automations.ts';
import { type AgentModule, type AgentModules, moduleFor } from './contract/module.ts';
import type { RunOptions } from './contract/run-options.ts';
import { type CycleServices, createCycle } from './cycle.ts';
import { applyRunHealth } from './health.ts';
import {
  createEmit,
  emptyReport,
  outcomeOf,
  type RunReport,
  reasonsAfter,
  reasonsOf,
  resultOf,
  TOOK_TOO_LONG,
  wordsFor,
} from './run-report.ts';
import { pageWhile, type SharedPage } from './turn.ts';
import { settlesWithin, WATCH_LIMITS, type WatchLimits, watch } from './watchdog.ts';

/** How long a run that hung may take to save its data before the next one starts. */
const GRACE_MS = 15_000;

export interface RunLimits extends WatchLimits {
  graceMs: number;
}

export const RUN_LIMITS: RunLimits = { ...WATCH_LIMITS, graceMs: GRACE_MS };

export interface RunServices extends CycleServices {
  atWork: AtWork;
  modules: AgentModules;
  activity: Pick<Activity, 'beginRun' | 'finishRun' | 'persistAgentActivity'>;
  automations: Pick<Automations, 'stop'>;
  browser: CycleServices['browser'] & SharedPage & Pick<AgentBrowser, 'persistPlatformLoginStatus'>;
  pageAborts: NavAbortStreak;
  /** Gives a new page to the next item. Never rejects. */
  replacePage(reason: 'stalled' | 'hard-cap'): Promise<void>;
  /** Copies what agents did into the user's own database, if there is one. */
  syncSoon(): void;
}

/** The state shared by the watchdog and the run. */
interface Life {
  progress(): void;
  letGo(): void;
  killed: boolean;
}

interface ActiveRun {
  agent: Agent;
  context: RunContext;
  options: RunOptions;
  startedAt: Ms;
  report: RunReport;
}

export type RunAgent = (agentId: string, options: RunOptions) => Promise<void>;

export function createRun(host: Host, services: RunServices, limits: RunLimits): RunAgent {
  const { atWork, activity, browser } = services;
  const performCycle = createCycle(host, services);

  /** Resolves when the run has ended, or when the watchdog has stopped it. Never rejects. */
  async function runWatched(agentId: string, options: RunOptions): Promise<void> {
    const life: Life = { progress: () => {}, letGo: () => {}, killed: false };
    const hung = await watch(async (progress) => {
      life.progress = progress;
      try {
        await run(agentId, options, life);
      } catch (error) {
        const msg = `Uncaught error in run: ${(error as Error).message}`;
        host.sendLog({ level: 'error', msg, agentId });
      }
      life.letGo();
    }, limits);
    if (!hung) return;

    life.killed = true;
    const what = hung.reason === 'stalled' ? 'stopped responding' : 'exceeded its 15-minute budget';
    const msg = `Run ${what} — reclaiming the browser and moving on.`;
    host.sendLog({ level: 'error', msg, agentId });
    life.letGo();
    atWork.setLastRun(agentId, { posts: 0, replies: 0, at: Date.now(), killed: true });
    const breakReason = TOOK_TOO_LONG;
    host.emit('agent-status', { agentId, running: false, stopping: false, breakReason });
    host.trackEvent('agent_run_killed', { agent_id: agentId, reason: hung.reason, ms: hung.ms });
    // From now on, every call to the old page fails, which makes the run end.
    await services.replacePage(hung.reason);
    await settlesWithin(hung.ended, limits.graceMs);
  }

  async function run(agentId: string, options: RunOptions, life: Life): Promise<void> {
    if (atWork.isTaken(agentId)) {
      host.sendLog({ level: 'warn', msg: 'Agent already running.', agentId });
      return;
    }
    life.letGo = atWork.hold(agentId);
    atWork.forgetStop(agentId);
    host.emit('agent-status', { agentId, running: true });

    const agent = findAgent(host.store, agentId);
    const module = agent && canRun(agent);
    if (!module) {
      life.letGo();
      host.emit('agent-status', { agentId, running: false });
      return;
    }
    const run = begin(agent, options);
    const { context, report } = run;
    const emit = createEmit(host, {
      agentId,
      runId: context.runId,
      report,
      onProgress: life.progress,
      onLogin(isLoggedIn) {
        const platform = loginPlatform(agent.platform);
        if (platform) browser.persistPlatformLoginStatus(platform, isLoggedIn, { source: 'agent-run' });
      },
    });
    // Also true when the agent was deleted, paused or switched to review: the user was told that it publishes
    // nothing from then on.
    const shouldStop = () => {
      if (life.killed || atWork.isStopRequested(agentId)) return true;
      const stored = findAgent(host.store, agentId);
      return stored === undefined || (runMode(stored) === 'review' && runMode(agent) === 'publish');
    };
    const cycle = {
      agent,
      module,
      options,
      emit,
      report,
      shouldStop,
      browser: pageWhile(() => !life.killed, browser),
      usedBrowser: false,
    };
    try {
      await performCycle(cycle);
    } finally {
      await end(run, life, cycle.usedBrowser);
    }
  }

  /** The agent's module, if the agent can run here. Otherwise logs the reason. */
  function canRun({ id, platform }: Agent): AgentModule | undefined {
    const log = (msg: string) => host.sendLog({ level: 'error', msg, agentId: id });
    if (!RUNNABLE_PLATFORMS.has(platform)) {
      log(`This app version can't run platform "${platform}" — pausing this agent.`);
      services.automations.stop(id);
      return undefined;
    }
    const module = moduleFor(services.modules, platform);
    if (!module) log(`This app version can't run ${platformLabel(platform)} agents yet.`);
    return module;
  }

  function begin(agent: Agent, options: RunOptions): ActiveRun {
    const { id: agentId, platform } = agent;
    const startedAt = Date.now();
    const context: RunContext = {
      runId: randomUUID(),
      agentId,
      agentName: agent.personaName || 'Agent',
      platform,
      channel: platformChannel(platform),
    };
    atWork.beginRun(context);
    const triggerType = options.triggerType ?? (options.force ? 'manual' : 'scheduled');
    // After a crash, the last actions are only in the agent's state, which may forget them on the new day. So
    // they are copied first.
    tryOrLog('actions on file', () => activity.persistAgentActivity(agent));
    tryOrLog('run on file', () => activity.beginRun({ ...context, triggerType, startedAt }));
    host.trackEvent('agent_run_started', {
      agent_id: agentId,
      platform,
      is_manual: options.force ?? false,
      mode: runMode(agent),
    });
    return { agent, context, options, startedAt, report: emptyReport(platform) };
  }

  async function end(run: ActiveRun, life: Life, usedBrowser: boolean): Promise<void> {
    const { agent, context, options, startedAt, report } = run;
    const agentId = agent.id;
    // A run that hung may end during the agent's next run, and must not change the status then.
    const isLast = atWork.activeRun(agentId) === context;
    const stopped = isLast && atWork.isStopRequested(agentId);
    life.letGo();
    const how = { killed: life.killed, stopped };
    const words = wordsFor(report, how);
    let told = reasonsOf(report, how);
    if (isLast) {
      atWork.forgetStop(agentId);
      tryOrLog('why a run did nothing', () => {
        changeAgent(host.store, agentId, (agent) => {
          told = reasonsAfter(agent, report, told);
          return told;
        });
      });
      host.emit('agent-status', { agentId, running: false, stopping: false, ...told });
    }
    tryOrLog('actions on file', () => activity.persistAgentActivity(agent, context.runId, startedAt));
    tryOrLog("copy to the user's database", services.syncSoon);

    // The clock may have been set back during the run.
    const endedAt = Math.max(Date.now(), startedAt);
    const { posts, replies, drafts, found, failure } = report;
    if (isLast) {
      const hasFailed = failure !== undefined;
      atWork.setLastRun(agentId, { posts, replies, at: endedAt, hasFailed, words });
    }
    const result = resultOf(report);
    const counts = { yieldScraped: found?.scraped ?? null, yieldFiltered: found?.filtered ?? null };
    tryOrLog('end of a run on file', () =>
      activity.finishRun({
        runId: context.runId,
        endedAt,
        durationMs: endedAt - startedAt,
        outcome: outcomeOf(report, how),
        posts,
        publicActions: replies,
        directActions: 0,
        draftsCreated: drafts,
        ...counts,
        error: failure?.message.slice(0, 2000) ?? null,
      }),
    );
    atWork.endRun(context);

    // A run that hung has lost its page. The current page belongs to the next run.
    const hasPage = usedBrowser && !life.killed;
    await services.pageAborts.record(failure?.error, { usedBrowser: hasPage }).catch(() => false);
    host.trackEvent('agent_run_completed', {
      agent_id: agentId,
      platform: agent.platform,
      posts_made: posts,
      replies_made: replies,
      duration_ms: endedAt - startedAt,
      is_manual: options.force ?? false,
      mode: runMode(agent),
      outcome: result,
      yield_scraped: counts.yieldScraped,
      yield_filtered: counts.yieldFiltered,
      errored: failure !== undefined,
    });
    try {
      applyRunHealth(host, services.automations, agent, result);
    } catch (error) {
      console.error('[health]', error);
    }
  }

  return runWatched;
}
