// Reddit posts are always reviewed, so the trial is a real first draft of the saved agent, in the queue from
// which the user will publish it.

import type { AgentBrowser } from '../../browser/browser.ts';
import {
  type AgentModules,
  type DraftDesk,
  follow,
  moduleFor,
  type PageWork,
  type WorkDesk,
} from '../../engine/engine.ts';
import type { Agent, AnswerOf, Handlers, PendingDraft } from '../../shared/shared.ts';
import { findAgent, type Host } from '../../store/store.ts';
import { refusalOf } from './trial-desk.ts';

export interface RedditPostTrialServices {
  modules: AgentModules;
  desk: WorkDesk;
  browser: Pick<AgentBrowser, 'missingLogin' | 'duringTrial'>;
  drafts: Pick<DraftDesk, 'persistDraft'>;
}

/**
 * The last resort for an empty cycle, used only when `obstacle()` has no more precise explanation.
 */
const NO_DRAFT =
  'No draft came out of this cycle. That usually means the subreddits could not be read, or their rules and top posts did not load. Check the log on the left, then try again or adjust your subreddits.';

export function redditPostTrial(host: Host, services: RedditPostTrialServices): Handlers {
  const { modules, desk, browser, drafts } = services;

  return {
    async 'run-trial-reddit-post'({ agentId = '' }) {
      const agent = findAgent(host.store, agentId);
      // One check covers two cases: for an unknown id `agent` is undefined, so its platform
      // differs too. The trial therefore needs an agent that is already stored.
      if (agent?.platform !== 'reddit-post') {
        return { ok: false, error: 'Could not find this agent. Go back a step and try again.' };
      }
      const say = (level: 'info' | 'warn', msg: string) => host.sendLog({ level, msg, agentId });
      say('info', 'Starting your first research and draft cycle.');
      try {
        // The `await` is needed: without it a rejected promise would leave this function before
        // the `catch` could log it and turn it into a refusal.
        return await run(agent, say);
      } catch (error) {
        const refusal = refusalOf(error);
        say('warn', `Reddit Post trial failed: ${refusal.error}`);
        return refusal;
      }
    },
  };

  function run(
    agent: Agent,
    say: (level: 'info', msg: string) => void,
  ): Promise<AnswerOf<'run-trial-reddit-post'>> {
    // Runs once `desk.withPage` has supplied the page, the config and `emit` in `work`.
    const draft = async (work: PageWork): Promise<AnswerOf<'run-trial-reddit-post'>> => {
      // Checked before drafting, so a missing login gets its own reason and no model call is spent
      // on it.
      if (await browser.missingLogin(agent, work.page, 'trial')) {
        const error =
          'You are not logged in to Reddit. Go back to the login step, sign in, then run the trial again.';
        return { ok: false, reason: 'login', error };
      }
      // Only one community is used: each further draft would cost more page loads.
      const { emit, onModelCall, obstacle } = follow(agent.platform, work.emit);
      // The limit stands after the spread, so it overrides the agent's own setting.
      const config = { ...work.config, redditPostDraftsPerRun: 1, onModelCall };
      const written = await moduleFor(modules, agent.platform)?.studiedPosts?.draft(
        { ...work, config, emit },
        [],
      );
      // `written` is undefined if the module cannot draft studied posts; the empty list makes that
      // case end like a cycle without drafts.
      const [first] = written ?? [];
      if (!first) return { ok: false, error: obstacle() ?? NO_DRAFT };
      // The draft is returned whether or not it was stored. `stored` tells the page which it is,
      // and selects the log line.
      const stored = drafts.persistDraft(agent.id, first);
      say('info', stored ? 'Draft saved to your Actions queue for review.' : 'Draft ready for review.');
      // This copy for the page gets its status and time here; `first` itself was handed to the
      // queue without them.
      const draft: PendingDraft = { ...first, status: 'pending', generatedAt: Date.now() };
      return { ok: true, draft, stored };
    };
    // The draft is stored in the queue, so writing continues even if the user leaves.
    return browser.duringTrial(() => desk.withPage(agent, draft));
  }
}
