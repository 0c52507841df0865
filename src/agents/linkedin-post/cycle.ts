// One run: a post on the next topic, or on what the user shipped, within the limits of the day.

import { rmSync } from 'node:fs';
import { drawPicture } from '../../generation/generation.ts';
import { linkedin, SendError } from '../../sites/sites.ts';
import {
  confirmAccount,
  enterResearch,
  followRun,
  isPostLeftToUser,
  type NextPost,
  postEntry,
  say,
  waitForLinkedIn,
  writeNextPost,
} from '../common/common.ts';
import { sendPost } from './sending.ts';
import type { PostWork } from './settings.ts';
import { changeState, loadState, type State } from './state.ts';
import { writePosts } from './writing.ts';

const BETWEEN_MS = 3 * 60 * 60_000;
const USUAL_TOPICS = ['professional development', 'industry trends'];

export function runCycle(work: PostWork): Promise<void> {
  const reason = pauseReason(loadState(work.stateFile), work.config.postLimitPerDay);
  return followRun(work, reason, () => post(work));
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
  await confirmAccount(work, 'linkedin', config.linkedinHandle);
  const topics = config.topics.length > 0 ? config.topics : USUAL_TOPICS;
  const state = loadState(stateFile);
  const turn = state.topicOffset % topics.length;
  const written = await writeNextPost(work, topics[turn], {
    platform: 'linkedin',
    called: 'LinkedIn post',
    state,
    write: (subject) => writePosts(work, subject, 1),
  });
  const { text, subject, commit } = written;
  if (!text) {
    say(work, 'The model wrote nothing that can be published.', 'warn');
    return false;
  }
  if (config.shouldStop?.()) return false;
  const nextTopic = (turn + 1) % topics.length;
  if (isPostLeftToUser(work, written, text, changeState)) {
    changeState(stateFile, (now) => {
      Object.assign(now, { lastPostAt: now.lastGenericPostAt, topicOffset: nextTopic });
    });
    return false;
  }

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
    record(work, written, nextTopic, result.postUrl);
    say(work, 'LinkedIn post published.');
    return true;
  } finally {
    if (picture) rmSync(picture, { force: true });
  }
}

async function drawFor(work: PostWork, topic: string): Promise<string | undefined> {
  if (!work.config.generateImages) return undefined;
  say(work, 'Generating image...');
  const picture = await drawPicture(topic, work.config);
  say(work, picture ? 'Image ready.' : 'Image skipped (provider unsupported or failed).');
  return picture;
}

function record(work: PostWork, written: NextPost, nextTopic: number, url: string | undefined): void {
  const { text, subject } = written;
  const entry = postEntry(work, written, { post: text, ...(url && { url }) });
  changeState(work.stateFile, (state) => {
    Object.assign(state, { lastPostAt: entry.at, lastActionAt: entry.at, topicOffset: nextTopic });
    state.postCount++;
    enterResearch(state, subject.research);
    state.log.push(entry);
  });
  work.emit('action', entry);
}
