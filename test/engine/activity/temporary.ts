/*
 * Opens an activity store in a folder and closes it when the calling test ends, and builds a
 * complete action to record in it. Tests override just the fields that matter to them.
 */
import { onTestFinished } from 'vitest';
import { openActivityStore } from '../../../src/engine/activity/activity.ts';
import type { ActivityInput } from '../../../src/shared/shared.ts';
import { temporaryFolder } from '../../store/temporary.ts';

export function temporaryActivity(folder = temporaryFolder()) {
  const store = openActivityStore(folder);
  // This works only while a test is running, so the store cannot be opened at the top of a file.
  onTestFinished(store.close);
  return store;
}

/** A reply of agent "a" to Jane on X, a second ago. */
export function action(more: ActivityInput = {}): ActivityInput {
  return {
    agentId: 'a',
    agentName: 'Ann',
    platform: 'twitter-reply',
    channel: 'x',
    method: 'public',
    type: 'reply',
    recipient: '@Jane',
    recipientKey: 'jane',
    content: 'Nice pots',
    postUrl: 'https://x.com/1',
    ts: Date.now() - 1000,
    ...more,
  };
}
