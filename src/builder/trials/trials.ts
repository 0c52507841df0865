// Trials of an agent during its setup. Each site has a file that defines its requests; everything else is the
// same for all sites.

import type { Handlers } from '../../shared/shared.ts';
import type { Host } from '../../store/store.ts';
import { type EmailTrialServices, emailTrial } from './emails.ts';
import { facebookTrial } from './facebook.ts';
import { instagramTrial } from './instagram.ts';
import { linkedinTrial } from './linkedin.ts';
import { type MessageTrialServices, messageTrial } from './messages.ts';
import { type RedditPostTrialServices, redditPostTrial } from './reddit-post.ts';
import { redditReplyTrial } from './reddit-reply.ts';
import { threadsTrial } from './threads.ts';
import { createTrialDesk, type TrialServices } from './trial-desk.ts';
import { xTrial } from './x.ts';

/**
 * Creates one trial desk and merges the handlers of all sites into a single object. The sites that
 * receive the desk share its state, so a running publication or a named search is known to each of
 * them. Handlers are merged by request name: if two sites used the same name, the later spread
 * would silently replace the earlier one.
 */
export function createTrials(
  host: Host,
  services: TrialServices & RedditPostTrialServices & MessageTrialServices & EmailTrialServices,
): Handlers {
  const trial = createTrialDesk(host, services);
  return {
    ...redditReplyTrial(trial),
    ...redditPostTrial(host, services),
    ...xTrial(trial),
    ...threadsTrial(trial),
    ...instagramTrial(trial),
    ...facebookTrial(trial),
    ...linkedinTrial(trial, host),
    ...messageTrial(trial, host, services),
    ...emailTrial(trial, host, services),
  };
}
