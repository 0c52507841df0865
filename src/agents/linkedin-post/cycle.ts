// One run: a post on the next topic, or on what the user shipped, within the limits of the day.

import { rmSync } from 'node:fs';
import type { Subject } from '../../engine/engine.ts';
import { drawPicture, llmStatsForEntry } from '../../generation/generation.ts';
import type { StateLogEntry } from '../../shared/shared.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import { enterResearch, nextCommit, researchTopic, say, waitForLinkedIn } from '../common/common.ts';
import { sendPost } from './sending.ts';
import type { PostWork } from './settings.ts';
import { changeState, loadState, type State } from './state.ts';
import { writePosts } from './writing.ts';

const BETWEEN_MS = 3 * 60 * 60_000;
const USUAL_TOPICS = ['professional development', 'industry trends'];

interface Written {
  text: string;
  subject: Subject;
  commit?: string;
}

export async function runCycle(work: PostWork): Promise<void> {
  const { emit, stateFile, config } = work;
  emit('status', 'running');
  const reason = pauseReason(loadState(stateFile), config.postLimitPerDay);
  if (reason) {
    say(work, reason);
    return emit('status', 'idle');
  }
  let isPublished = false;
  try {
    isPublished = await post(work);
  } finally {
    emit('status', 'idle');
    say(work, isPublished ? 'Cycle complete.' : 'Cycle ended early.');
  }
}

function pauseReason({ postCount, lastPostAt }: State, limit: number): string | undefined {
  if (postCount >= limit) {
    return `Daily post limit reached (${postCount}/${limit}). Skipping until tomorrow's reset.`;
  }
  const left = lastPostAt ? Date.parse(lastPostAt) + BETWEEN_MS - Date.now() : 0;
  return left > 0 ? `Post pacing: ${Math.round(left / 60_000)}min until next LinkedIn post` : undefined;
}

async function post(work: PostWork): Promise<boolean> {
  const { page, config, stateFile } = work;
  await linkedin.navigate(page, linkedin.feedUrl);
  if (!(await waitForLinkedIn(work))) return false;
  const topics = config.topics.length > 0 ? config.topics : USUAL_TOPICS;
  const turn = loadState(stateFile).topicOffset % topics.length;
  const written = (await writeAboutCommit(work)) ?? (await writeAboutTopic(work, topics[turn]));
  const { text, subject, commit } = written;
  if (!text) {
    say(work, 'The model wrote nothing that can be published.', 'warn');
    return false;
  }
  if (config.shouldStop?.()) return false;

  const picture = await drawFor(work, subject.topic);
  try {
    const link = subject.changes ? undefined : subject.research?.url;
    const result = await sendPost(work, { text, isReviewed: false, isRun: true, link, commit, picture });
    if (!result.ok) {
      // The user stopped it, or it said something that nobody may say in the user's name: no failure.
      const { reason = 'failed', error = reason } = result;
      if (!['withheld', 'held-back'].includes(reason)) throw new SendError(error, reason);
      say(work, error, 'warn');
      return false;
    }
    record(work, written, (turn + 1) % topics.length, result.postUrl);
    say(work, 'LinkedIn post published.');
    return true;
  } finally {
    if (picture) rmSync(picture, { force: true });
  }
}

async function writeAboutCommit(work: PostWork): Promise<Written | undefined> {
  const subject = await nextCommit(work, loadState(work.stateFile));
  if (!subject) return undefined;
  const [text] = await writePosts(work, subject, 1);
  return text ? { text, subject, commit: subject.sha } : undefined;
}

async function writeAboutTopic(work: PostWork, topic: string): Promise<Written> {
  say(work, `Generating LinkedIn post on: "${topic.slice(0, 60)}..."`);
  const state = loadState(work.stateFile);
  const research = await researchTopic(work, work.research, topic, { platform: 'linkedin', state });
  const subject = { topic, research };
  const [text = ''] = await writePosts(work, subject, 1);
  return { text, subject };
}

async function drawFor(work: PostWork, topic: string): Promise<string | undefined> {
  if (!work.config.generateImages) return undefined;
  say(work, 'Generating image...');
  const picture = await drawPicture(topic, work.config);
  say(work, picture ? 'Image ready.' : 'Image skipped (provider unsupported or failed).');
  return picture;
}

function record(
  work: PostWork,
  { text, subject, commit }: Written,
  nextTopic: number,
  postUrl: string | undefined,
): void {
  const { topic, research } = subject;
  const at = new Date().toISOString();
  const entry: StateLogEntry = {
    ...{ type: commit ? 'github-post' : 'post', topic, post: text, at },
    ...(postUrl && { url: postUrl }),
    ...(research && { researchSource: { url: research.url, title: research.title } }),
    ...llmStatsForEntry(work.config),
  };
  changeState(work.stateFile, (state) => {
    Object.assign(state, { lastPostAt: at, lastActionAt: at, topicOffset: nextTopic });
    state.postCount++;
    enterResearch(state, research);
    state.log.push(entry);
  });
  work.emit('action', entry);
}
