// Writes one post and brings it out, within the limits of the day.

import type { Subject } from '../../engine/engine.ts';
import { llmStatsForEntry } from '../../generation/generation.ts';
import type { StateLogEntry } from '../../shared/shared.ts';
import { enterResearch, nextCommit, postingPause, researchTopic, say } from '../common/common.ts';
import { CHAR_LIMIT } from './fitting.ts';
import { sendPost } from './sending.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, loadState } from './state.ts';
import { writePosts } from './writing-posts.ts';

const USUAL_TOPIC = 'building in public';

interface Written {
  text: string;
  subject: Subject;
  /** Stands in the text. */
  link?: string;
  commit?: string;
}

export async function post(work: ThreadsWork): Promise<void> {
  const { config, stateFile } = work;
  const { threadPostCount, lastGenericPostAt } = loadState(stateFile);
  const reason = postingPause(threadPostCount, lastGenericPostAt, config);
  if (reason) return say(work, reason);
  const topics = config.topics.length > 0 ? config.topics : [USUAL_TOPIC];
  const written =
    (await writeAboutCommit(work)) ?? (await writeAboutTopic(work, topics[threadPostCount % topics.length]));
  const { text, link, commit } = written;
  if (!text || text.length > CHAR_LIMIT) return say(work, `Post invalid (${text.length} chars)`, 'warn');
  say(work, `Post (${text.length} chars): "${text}"`);
  const result = await sendPost(work, { text, isReviewed: false, link, commit });
  if (result.ok) record(work, written);
  else say(work, `Post failed: ${result.error}`, 'warn');
}

async function writeAboutCommit(work: ThreadsWork): Promise<Written | undefined> {
  const subject = await nextCommit(work, loadState(work.stateFile));
  if (!subject) return undefined;
  const [text] = await writePosts(work, subject, 1);
  return text ? { text, subject, commit: subject.sha } : undefined;
}

async function writeAboutTopic(work: ThreadsWork, topic: string): Promise<Written> {
  say(work, `Generating thread on: "${topic.slice(0, 60)}..."`);
  const state = loadState(work.stateFile);
  const research = await researchTopic(work, work.research, topic, { platform: 'threads', state });
  const subject = { topic, research };
  const [text = ''] = await writePosts(work, subject, 1);
  const link = text && work.config.includeResearchUrl !== false ? research?.url : undefined;
  return { text: link ? `${text} ${link}` : text, subject, link };
}

function record(work: ThreadsWork, { text, subject, commit }: Written): void {
  const { topic, research } = subject;
  const at = new Date().toISOString();
  const entry: StateLogEntry = {
    ...{ type: commit ? 'github-post' : 'post', topic, post: text, at },
    ...(research && { researchSource: { url: research.url, title: research.title } }),
    ...llmStatsForEntry(work.config),
  };
  changeState(work.stateFile, (state) => {
    state.threadPostCount++;
    state.lastGenericPostAt = at;
    state.lastActionAt = at;
    enterResearch(state, research);
    state.log.push(entry);
  });
  work.emit('action', entry);
}
