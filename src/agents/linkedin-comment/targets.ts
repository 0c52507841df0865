// Finds posts that are worth a comment, for runs, drafts and trials. Each search takes the next keyword.

import type { PageWork, Target } from '../../engine/engine.ts';
import { seePost } from '../../generation/generation.ts';
import { type LinkedinCommentConfig, several } from '../../shared/shared.ts';
import { linkedin } from '../../sites/sites.ts';
import { linkedInRest, reportNotChosen, say } from '../common/common.ts';
import { type Found, findPost } from './discovery.ts';
import type { CommentWork } from './settings.ts';

/** For a run: one post of each search. */
export async function* streamTargets(work: CommentWork): AsyncGenerator<Target> {
  const { config, account } = work;
  for (let turn = 0; turn < config.commentsPerCycle && !config.shouldStop?.(); turn++) {
    const rest = linkedInRest(account);
    if (rest) return say(work, rest, 'warn');
    const { post, pool, reason, failure } = await findPost(work);
    if (post) yield asTarget(post);
    else if (failure) return reportNotChosen(work, failure);
    // The user has been asked to log in. Another keyword would find nothing either.
    else if (linkedin.isLoginPage(work.page)) return;
    else {
      const passed = `Supervisor passed on all ${several(pool, 'candidate')}`;
      say(work, `${passed} — trying the next keyword${reason && `: ${reason}`}`);
    }
  }
}

/** For a draft: one post, or none. */
export async function findTargets(work: CommentWork, options: { mustPick: boolean }): Promise<Target[]> {
  const { post, pool, reason, failure } = await findPost(work, options);
  if (post) return [asTarget(post)];
  if (failure) {
    reportNotChosen(work, failure);
    return [];
  }
  if (pool > 0) say(work, `Supervisor found nothing worth replying to${reason && `: ${reason}`}`);
  return [];
}

function asTarget(post: Found): Target {
  const { author, authorSlug, url: postUrl, text: postText, contentKey: postKey, keyword, reason } = post;
  return { id: postKey, context: { author, authorSlug, postUrl, postText, postKey, keyword }, reason };
}

export async function lookAt(
  { page, config }: PageWork<LinkedinCommentConfig>,
  target: Target,
): Promise<Target> {
  const { postUrl: url = '', postText: text = '' } = target.context;
  return { ...target, ...(await seePost(page, { url, selector: linkedin.postElement, text }, config)) };
}
