// Writes one post and brings it out, within the limits of the day.

import { type AgentModule, LEFT_TO_USER } from '../../engine/engine.ts';
import type { XConfig } from '../../shared/shared.ts';
import {
  heldBack,
  postingPause,
  publishNextPost,
  say,
  sayHeldBack,
  writeNextPost,
} from '../common/common.ts';
import { charLimit, countedLength } from './limits.ts';
import type { XWork } from './settings.ts';
import { changeState, loadState, type State } from './state.ts';
import { writePosts } from './writing-posts.ts';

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

/** Whether a post stands on the profile now. */
export async function post(work: XWork, module: AgentModule<XConfig, State>): Promise<boolean> {
  const { config, stateFile } = work;
  const state = loadState(stateFile);
  const reason =
    postingPause(state.tweetCount, state.lastGenericPostAt, config) ?? heldBack(work, 'twitter', 'post');
  if (reason) {
    sayHeldBack(work, reason);
    return false;
  }
  const topics = config.topics.length > 0 ? config.topics : USUAL_TOPICS;
  const turn = state.engagementQueryOffset % topics.length;
  const written = await writeNextPost(work, topics[turn], {
    platform: 'twitter',
    called: 'tweet',
    state,
    write: (subject) => writePosts(work, subject, 1),
  });
  const { text, subject } = written;
  const length = countedLength(text, subject.research?.url);
  if (!text || length > charLimit(config)) {
    say(work, `Tweet invalid (${length} chars)`, 'warn');
    return false;
  }
  say(work, `Tweet (${length} chars): "${text}"`);
  const result = await publishNextPost(work, module, written, text);
  // One that may be out takes its place in the day all the same.
  if (result.ok || result.mayBeOut || result.reason === LEFT_TO_USER) {
    changeState(stateFile, (now) => {
      now.engagementQueryOffset = (turn + 1) % topics.length;
    });
  }
  return result.ok;
}
