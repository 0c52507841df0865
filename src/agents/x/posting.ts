// Writes one post and publishes it, within the limits of the day.

import type { AgentModule } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import { blockReason, postInTurn, postingPause, reportBlocked, say } from '../common/common.ts';
import { charLimit, countedLength } from './post-length.ts';
import type { XWork } from './settings.ts';
import { loadState, type State } from './state.ts';
import { writePosts } from './writing-posts.ts';

/**
 * Handed to `postInTurn` as `usualTopics`. The order matters if entries are changed, since a turn
 * is kept by name along with them.
 */
const USUAL_TOPICS = [
  'multi-agent workflows 2026 real world usage vs hype orchestration complexity failures compute bill vs actual output',
  'GTM strategy for AI-first products 2026 demo videos vs real customer workflows that stick',
  'how is the capital market working based on current events',
  'AI Research and system evolutions in technology both physical and software AI',
  'product prioritization ruthless focus startup',
  'founder led sales early stage startup',
  'compounding advantages product businesses',
  'information overload research workflows knowledge work',
];

/** True when a post was published. */
export async function post(work: XWork, module: AgentModule<XConfig, State>): Promise<boolean> {
  const { config, stateFile } = work;
  // The pause between posts is looked at only if nothing else blocks posting, so the user is told
  // one reason, the block first.
  const reason = blockReason(work, 'post') ?? postingPause(loadState(stateFile).lastGenericPostAt, config);
  if (reason) {
    reportBlocked(work, reason);
    return false;
  }
  return postInTurn(work, module, {
    platform: 'twitter',
    called: 'tweet',
    usualTopics: USUAL_TOPICS,
    turn: 'engagementQueryOffset',
    write: (subject) => writePosts(work, subject, 1),
    // Accepts or rejects the written text: returning it accepts it, and falling out of the
    // function returns undefined.
    finish({ text, subject }) {
      // A research link counts as 23 characters whatever its length: a text of 300 with a link of
      // 60 in it counts as 300 - 60 + 23 = 263 and fits into 280. If the text does not contain the
      // link, its plain length counts.
      const length = countedLength(text, subject.research?.url);
      // The limit itself is still allowed. The test for an empty text is needed because its length
      // of 0 would pass.
      if (text && length <= charLimit(config)) {
        say(work, `Tweet (${length} chars): "${text}"`);
        return text;
      }
      say(work, `Tweet invalid (${length} chars)`, 'warn');
    },
  });
}
