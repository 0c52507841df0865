// The trial of agents whose texts always have to be reviewed. It writes a real first draft into their queue,
// and publishes nothing.

import {
  type FruitlessSearch,
  type OutreachMessage,
  type PendingDraft,
  type PlatformKey,
  several,
} from '../../../shared/shared.ts';
import { editor } from '../editor.ts';
import { persistOnboarding } from '../saving.ts';
import { type Kind, NeedsMend, Nudge, type Subject, valueOrThrow, type Written } from './subject.ts';

/**
 * Search and writing are one step here, so the subject arrives with its first text already
 * `written`. It has `keep` and no `publish`: what the user approves goes back into the queue item.
 */
async function redditPost(): Promise<Subject> {
  valueOrThrow(await persistOnboarding()); // saved first, because the draft is written by the stored agent
  const { agentId } = editor.agent;
  const answer = await tarvo.runTrialRedditPost({ ...editor.agent });
  // Tested before valueOrThrow(), which would turn it into an ordinary failure. NeedsMend carries
  // 'login', so the caller can tell what has to be put right.
  if (!answer.ok && answer.reason === 'login') {
    throw new NeedsMend(answer.error, 'login');
  }
  // `let`, because write() below replaces the draft and `keep` has to follow it.
  let { draft } = valueOrThrow(answer, 'The research cycle did not produce a draft.');
  const { subreddit = '' } = draft.context ?? {};
  return {
    found: {
      headline: `Researched r/${subreddit}`,
      where: `r/${subreddit}`,
      title: 'Community researched',
      text: draft.rationale || draft.context?.rationale || '',
    },
    written: asPost(draft),
    // Starts a completely new search with its own draft. The earlier draft stays in the queue.
    async write() {
      // The outer parentheses are required, since a statement that starts with a brace would be
      // read as a block. If the call fails, valueOrThrow() throws before the assignment, and
      // `draft` is still the earlier one.
      ({ draft } = valueOrThrow(
        await tarvo.runTrialRedditPost({ ...editor.agent }),
        'Could not draft another post.',
      ));
      return asPost(draft);
    },
    // draft.id is read when the text is kept, not when the subject is made, so after a
    // regeneration the change goes to the newest draft.
    keep: (content, title) => tarvo.updatePendingItem({ agentId, itemId: draft.id, content, title }),
  };
}

/**
 * Turns a queued draft into what the card shows, with the rules of the community as remarks.
 * Without a link policy it counts as 'allowed' with no reason given.
 */
function asPost({ content, title, flairName, context = {} }: PendingDraft): Written {
  const { mode = 'allowed', reason = '' } = context.linkPolicy ?? {};
  // The flair of the draft itself comes first, then the one from its context.
  const flair = flairName || context.flairName;
  const links = {
    required: `Links: required here. ${reason}`,
    prohibited: `Links: not allowed here, so this draft has no URL. ${reason}`,
    allowed: `Links: allowed but not required here, so the draft only uses your URL if it genuinely belongs. ${reason}`,
  };
  const remarks = [links[mode]];
  // A flair "Showcase" that is required gives "Flair: Showcase (this community requires one)".
  // With neither a flair nor a requirement there is no remark.
  if (flair) remarks.push(`Flair: ${flair}${context.flairRequired ? ' (this community requires one)' : ''}`);
  else if (context.flairRequired) remarks.push('Flair: required here, but none was selected.');
  // The title ends as '' rather than undefined, which is what makes the text box offer a field for
  // it.
  return { text: content, title: title || context.title || '', remarks };
}

interface Messenger {
  site: string;
  searching: string;
  nameOf(message: OutreachMessage): string;
  /**
   * The fallback for a message that comes without a profileUrl.
   */
  profileOf(handle: string): string;
}

/**
 * Builds the Kind for a site with direct messages. It sets no `publishing`, and its subjects have
 * no `publish`, so the card ends at "Looks good" and the user sends the message from the queue.
 */
const messages = ({ site, searching, nameOf, profileOf }: Messenger): Kind => ({
  site,
  launch: 'Save & review your DM →',
  intro:
    'Your agent searches for one prospect matching your ideal customer, researches their profile, and drafts a personalized DM. Nothing is ever sent without you.',
  searching,
  isLive: true,
  writes: 'dm',
  draft: {
    title: 'Your DM draft',
    hint: "you'll send it yourself from the Outreach queue",
    badge: 'Direct Message',
  },
  async begin(skipped) {
    // A failed save stops here, before any search starts.
    valueOrThrow(await persistOnboarding());
    const answer = await tarvo.findTrialDmProspect({ ...editor.agent });
    // A failure with a `reason` means that the search ran but found nobody, which becomes a
    // friendly Nudge. One without a reason is a real error and is thrown by the next line. The
    // number of skipped prospects decides whether this was a repeated search.
    if (!answer.ok && answer.reason) throw nobody(answer, skipped.length > 0);
    const { message } = valueOrThrow(answer);
    const { id: messageId, agentId, handle, score, reasoning, profileUrl, draft } = message;
    const { engageBeforeMessaging, followQualifiedProspects } = editor.agent;
    // Either setting is enough for the remark about later actions.
    const comesLater = engageBeforeMessaging || followQualifiedProspects;
    // The score is tested by its type, so a 0 still shows as "0/100 fit" while a missing one
    // leaves no note.
    return {
      found: {
        id: String(messageId),
        headline: `Found ${nameOf(message)}`,
        where: nameOf(message),
        note: typeof score === 'number' ? `${score}/100 fit` : undefined,
        text: reasoning ?? '',
        url: profileUrl || profileOf(handle),
      },
      written: {
        text: draft,
        remarks: comesLater
          ? ['Optional reply and follow actions start after you save and start the agent.']
          : [],
      },
      // Rewrites the same message under the same messageId, so `keep` needs no new id afterwards,
      // unlike the Reddit draft above.
      write: async () => ({
        text: valueOrThrow(await tarvo.regenTrialDm({ ob: { ...editor.agent }, messageId })).draft,
      }),
      keep: (text) => tarvo.updateOutreachDraft({ agentId, messageId, draft: text }),
    };
  },
});

/**
 * Returns the Nudge and leaves the throwing to begin(). Instagram has its own texts, which do not
 * depend on `isAgain`.
 */
function nobody(answer: { error?: string } & Partial<FruitlessSearch>, isAgain: boolean): Nudge {
  if (editor.agent.platform === 'instagram-dm') return nobodyOnInstagram(answer);
  return isAgain
    ? new Nudge(
        'No other match on this pass',
        'We did not find a second good fit in the topics we searched just now. Your agent keeps cycling through the rest of them on the cadence you set in the next step, so save it and check your Outreach queue in a bit.',
      )
    : new Nudge(
        'No match in the first set of topics',
        'Nobody in the first batch we searched was a close enough fit to message. That is normal on a single pass. Your agent works through the rest of your topics on the cadence you set in the next step, so save it and the first drafts will be waiting in your Outreach queue. You can also broaden your ICP or add keywords later.',
      );
}

function nobodyOnInstagram({ reason, sources }: Partial<FruitlessSearch>): Nudge {
  const none = 'No eligible Instagram prospect found';
  // Without the counts there is nothing to list, so the message stays general.
  if (!sources) {
    return new Nudge(
      none,
      'We did not find one in recent engagement, curated profiles, or discovery topics on this pass. Add another source or try again after more engagement.',
    );
  }
  const counts: [number, string][] = [
    [sources.recentEngagement, 'recently engaged profile'],
    [sources.curatedProfiles, 'curated profile'],
    [sources.discoveryTopics, 'discovery topic'],
  ];
  // Sources with a count of 0 are dropped: 3, 0 and 2 leave two entries, for the engaged profiles
  // and the topics.
  const checked = counts.flatMap(([count, what]) => (count > 0 ? [several(count, what)] : []));
  // The reason 'no_sources' wins even if some count is above 0.
  if (checked.length === 0 || reason === 'no_sources') {
    return new Nudge(
      'No Instagram discovery sources yet',
      'Add discovery topics or curated profiles, or let your Instagram engagement agent build warm history, then try again.',
    );
  }
  // Joins the entries as English does: "A", "A and B", or "A, B, and C".
  const list = new Intl.ListFormat('en').format(checked);
  return new Nudge(
    none,
    `The trial checked ${list}, but no profile passed the relationship, safety, DM availability, and fit checks on this pass. Add another source or try again later.`,
  );
}

const atHandle = ({ handle }: OutreachMessage) => `@${handle}`;

/**
 * These kinds bring a `launch` label, and no `publishing` texts, because their drafts wait in a
 * queue.
 */
export const reviewed: Partial<Record<PlatformKey, Kind>> = {
  'reddit-post': {
    site: 'Reddit',
    launch: 'Save & review your post →',
    intro:
      'Your agent reads the rules of your communities and drafts a first post that fits one of them. Nothing is published: the draft waits for you.',
    searching:
      'Reading your communities — their rules, required flair, and the posts that worked there this month…',
    isLive: true,
    writes: 'post',
    draft: {
      title: 'Your draft post',
      hint: 'nothing is published — you choose Post now or Schedule later',
      badge: 'Original Post',
    },
    begin: redditPost,
  },
  'twitter-dm': messages({
    site: 'X',
    searching: 'Searching X for a prospect matching your ideal customer...',
    nameOf: atHandle,
    profileOf: (handle) => `https://x.com/${handle}`,
  }),
  'instagram-dm': messages({
    site: 'Instagram',
    searching:
      'Checking Instagram engagement, curated profiles, and recent posts from your discovery topics...',
    nameOf: atHandle,
    profileOf: (handle) => `https://www.instagram.com/${handle}/`,
  }),
  'reddit-dm': messages({
    site: 'Reddit',
    searching: 'Reading your Reddit threads for a prospect matching your ideal customer...',
    nameOf: ({ handle }) => `u/${handle}`,
    profileOf: (handle) => `https://www.reddit.com/user/${handle}/`,
  }),
  'linkedin-outreach': messages({
    site: 'LinkedIn',
    searching: 'Searching LinkedIn for a prospect matching your ideal customer...',
    // An empty display name falls back to the handle too, so the headline does not end after
    // "Found".
    nameOf: ({ displayName, handle }) => displayName || handle,
    profileOf: (handle) => `https://www.linkedin.com/in/${handle}/`,
  }),
};
