// Writes one post and brings it out, within the limits of the day.

import type { Subject } from '../../engine/engine.ts';
import { llmStatsForEntry } from '../../generation/generation.ts';
import type { StateLogEntry } from '../../shared/shared.ts';
import {
  addToMemory,
  enterResearch,
  nextCommit,
  postingPause,
  researchTopic,
  say,
} from '../common/common.ts';
import { charLimit, countedLength } from './limits.ts';
import { sendPost } from './sending.ts';
import type { XWork } from './settings.ts';
import { changeState, loadState } from './state.ts';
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

interface Written {
  text: string;
  subject: Subject;
  commit?: string;
}

/** Whether a post stands on the profile now. */
export async function post(work: XWork): Promise<boolean> {
  const { config, stateFile } = work;
  const state = loadState(stateFile);
  const reason = postingPause(state.tweetCount, state.lastGenericPostAt, config);
  if (reason) {
    say(work, reason);
    return false;
  }
  const topics = config.topics.length > 0 ? config.topics : USUAL_TOPICS;
  const turn = state.engagementQueryOffset % topics.length;
  const written = (await writeAboutCommit(work)) ?? (await writeAboutTopic(work, topics[turn]));
  const { text, subject, commit } = written;
  const length = countedLength(text, subject.research?.url);
  if (!text || length > charLimit(config)) {
    say(work, `Tweet invalid (${length} chars)`, 'warn');
    return false;
  }
  say(work, `Tweet (${length} chars): "${text}"`);
  const result = await sendPost(work, { text, isReviewed: false, link: subject.research?.url, commit });
  if (!result.ok) {
    say(work, `Post failed: ${result.error}`, 'warn');
    return false;
  }
  record(work, written, (turn + 1) % topics.length);
  return true;
}

async function writeAboutCommit(work: XWork): Promise<Written | undefined> {
  const subject = await nextCommit(work, loadState(work.stateFile));
  if (!subject) return undefined;
  const [text] = await writePosts(work, subject, 1);
  return text ? { text, subject, commit: subject.sha } : undefined;
}

async function writeAboutTopic(work: XWork, topic: string): Promise<Written> {
  say(work, `Generating tweet on: "${topic.slice(0, 60)}..."`);
  const state = loadState(work.stateFile);
  const research = await researchTopic(work, work.research, topic, { platform: 'twitter', state });
  const subject = { topic, research };
  const [text = ''] = await writePosts(work, subject, 1);
  return { text, subject };
}

function record(work: XWork, { text, subject, commit }: Written, nextTopic: number): void {
  const { topic, research } = subject;
  const type = commit ? 'github-post' : 'post';
  const at = new Date().toISOString();
  const entry: StateLogEntry = {
    ...{ type, topic, tweet: text, at },
    ...(research && { researchSource: { url: research.url, title: research.title } }),
    ...llmStatsForEntry(work.config),
  };
  changeState(work.stateFile, (state) => {
    state.tweetCount++;
    state.lastGenericPostAt = at;
    state.lastActionAt = at;
    state.engagementQueryOffset = nextTopic;
    enterResearch(state, research);
    state.log.push(entry);
  });
  work.emit('action', entry);
  addToMemory(work, { platform: 'twitter', type, content: text, context: topic });
}
