// Publishes a post, and records what the agent must remember of it.

import { rmSync } from 'node:fs';
import type { PageWork, Publisher } from '../../engine/engine.ts';
import { drawPicture } from '../../generation/generation.ts';
import { linkedin, loggedInAs } from '../../sites/sites.ts';
import {
  aboutPost,
  type LinkedInAccount,
  linkedInRest,
  onLinkedIn,
  postMemory,
  say,
  withLinkedInLimits,
} from '../common/common.ts';
import type { PostConfig } from './settings.ts';
import type { State } from './state.ts';

/**
 * Builds the object through which the engine sends a LinkedIn post, looks for it again and records
 * it, on top of what postMemory brings. A send draws a picture if one is due, opens the feed,
 * posts, and deletes the picture file however it ended. The address that send returns, if there is
 * one, ends up in the entry.
 */
export const createPublisher = (account: LinkedInAccount): Publisher<PostConfig, State> => ({
  ...postMemory,
  site: 'linkedin',
  hasFullNames: true,
  rest: () => linkedInRest(account),
  onSite: (task) => withLinkedInLimits(account, task),

  async send(work, { context }, outgoing) {
    const { page } = work;
    // Drawn outside the try: if drawing throws, there is no file to remove yet and LinkedIn has
    // not been opened.
    const picture = await drawFor(work, context.topic);
    try {
      const { postUrl, hasPicture } = await onLinkedIn(account, work, async () => {
        await linkedin.openFeed(page);
        return linkedin.executePost(page, outgoing, picture);
      });
      if (picture && !hasPicture)
        say(work, 'LinkedIn took no picture: the post went out without it.', 'warn');
      return postUrl ? { postUrl } : {};
    } finally {
      if (picture) rmSync(picture, { force: true });
    }
  },
  find: (work, _item, { text }) =>
    onLinkedIn(account, work, async () => {
      const own = await loggedInAs(work.page, 'linkedin', { mayLeave: true });
      // Without the id of the logged-in account there is no profile to search, so the answer stays
      // open instead of claiming that the post is missing.
      return own?.id ? linkedin.findPost(work.page, own.id, text) : 'cannot-tell';
    }),

  recordSent(state, item, at, work) {
    postMemory.recordSent(state, item, at, work);
    // Only posts of runs need a minimum distance from each other.
    if (work.gate.trigger === 'run') state.lastPostAt = at;
  },
  entry: (item, { postUrl: url }) => ({ ...aboutPost(item), post: item.content, ...(url && { url }) }),
});

/** Draws a picture for posts of runs only: a post that the user approved is sent as they saw it. */
async function drawFor(work: PageWork<PostConfig>, topic = ''): Promise<string | undefined> {
  // With undefined, send posts the text alone: no warning about a refused picture, and no file to
  // delete.
  if (work.gate.trigger !== 'run' || !work.config.generateImages) return undefined;
  say(work, 'Generating image...');
  const picture = await drawPicture(topic, work.config);
  say(work, picture ? 'Image ready.' : 'Image skipped (provider unsupported or failed).');
  return picture;
}
