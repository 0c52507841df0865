// Writes one post and brings it out, within the limits of the day.

import {
  enterResearch,
  isPostLeftToUser,
  postEntry,
  postingPause,
  say,
  writeNextPost,
} from '../common/common.ts';
import { CHAR_LIMIT } from './fitting.ts';
import { sendPost } from './sending.ts';
import type { ThreadsWork } from './settings.ts';
import { changeState, loadState } from './state.ts';
import { writePosts } from './writing-posts.ts';

const USUAL_TOPIC = 'building in public';

export async function post(work: ThreadsWork): Promise<void> {
  const { config, stateFile } = work;
  const state = loadState(stateFile);
  const reason = postingPause(state.threadPostCount, state.lastGenericPostAt, config);
  if (reason) return say(work, reason);
  const topics = config.topics.length > 0 ? config.topics : [USUAL_TOPIC];
  const written = await writeNextPost(work, topics[state.threadPostCount % topics.length], {
    platform: 'threads',
    called: 'thread',
    state,
    write: (subject) => writePosts(work, subject, 1),
  });
  const { subject, commit } = written;
  const link = config.includeResearchUrl === false ? undefined : subject.research?.url;
  const text = written.text && link ? `${written.text} ${link}` : written.text;
  if (!text || text.length > CHAR_LIMIT) return say(work, `Post invalid (${text.length} chars)`, 'warn');
  say(work, `Post (${text.length} chars): "${text}"`);
  if (isPostLeftToUser(work, written, text, changeState)) return;
  const result = await sendPost(work, { text, isReviewed: false, link, commit });
  if (!result.ok) say(work, `Post failed: ${result.error}`, 'warn');
  if (!result.ok && !result.mayBeOut) return;

  // One that may be out takes its place in the day all the same.
  const entry = postEntry(work, written, { post: text });
  changeState(stateFile, (now) => {
    now.threadPostCount++;
    enterResearch(now, subject.research);
    if (result.ok) now.log.push(entry);
  });
  if (!result.ok) return;
  say(work, 'Posted on Threads.');
  work.emit('action', entry);
}
