// Writes one post and publishes it, within the limits of the day.

import type { AgentModule } from '../../engine/engine.ts';
import type { ThreadsConfig } from '../../shared/shared.ts';
import { blockReason, postInTurn, postingPause, reportBlocked, say } from '../common/common.ts';
import { CHAR_LIMIT } from './fitting.ts';
import type { ThreadsWork } from './settings.ts';
import { loadState, type State } from './state.ts';
import { writePosts } from './writing-posts.ts';

/**
 * Reports a reason and ends early when posting is blocked or the pause since the last generic post
 * is not over. Otherwise it hands the turn to postInTurn with two callbacks: write asks writePosts
 * for a single text, and finish adds the research link and accepts or refuses the result.
 */
export async function post(work: ThreadsWork, module: AgentModule<ThreadsConfig, State>): Promise<void> {
  const { config, stateFile } = work;
  const reason = blockReason(work, 'post') ?? postingPause(loadState(stateFile).lastGenericPostAt, config);
  if (reason) return reportBlocked(work, reason);
  await postInTurn(work, module, {
    platform: 'threads',
    called: 'thread',
    usualTopics: ['building in public'],
    turn: 'threadPostCount',
    write: (subject) => writePosts(work, subject, 1),
    finish(written) {
      const link = config.includeResearchUrl === false ? undefined : written.subject.research?.url;
      const text = written.text && link ? `${written.text} ${link}` : written.text;
      // The link and its space count towards the length, so a text that fitted alone can still be
      // refused here.
      if (text && text.length <= CHAR_LIMIT) {
        say(work, `Post (${text.length} chars): "${text}"`);
        return text;
      }
      say(work, `Post invalid (${text.length} chars)`, 'warn');
    },
  });
}
