// The texts for the search, depending on where it looks.

import type { DmKey } from '../../../shared/shared.ts';

/** `topic`: everybody who fits; `url`: the people at one link. */
export type Mode = 'topic' | 'url';

/**
 * Heading and explanation at the top of the step in which the user sets the number of people.
 */
interface Texts {
  title: string;
  text: string;
}

/** What the user has to do in this step. */
export const STEP: Record<Mode, string> = {
  topic: 'Choose how many prospects Tarvo should research in this run.',
  url: 'Add the source, then choose how many people Tarvo should research.',
};

/**
 * Shared by the platforms that don't name themselves in the heading of their `topic` step.
 */
const FIT = 'Find people matching my audience';

/**
 * The keys decide more than wording. A platform missing here gets no dialog from
 * `openFindProspectsModal`, and one without `url` goes straight to its `topic` step. Adding `url`
 * texts to a platform therefore also makes the choice of a source appear, which needs fitting
 * words in `sources` and a suitable call in `search`.
 */
export const SEARCHES: Record<DmKey, Record<'topic', Texts> & Partial<Record<'url', Texts>>> = {
  'linkedin-outreach': {
    topic: {
      title: FIT,
      text: 'Tarvo rotates through your sources — job-title people search, topic discussions, then your connections — and vets everyone against your ICP. This run picks up where it left off.',
    },
    url: {
      title: 'Research a LinkedIn search or post',
      text: "Paste a LinkedIn people-search URL (from LinkedIn's own filters) to run that exact search, or a post URL to research its author and commenters.",
    },
  },
  'reddit-dm': {
    topic: {
      title: FIT,
      text: 'The agent searches your configured subreddits, keywords, and warm contacts for people matching your ICP.',
    },
    url: {
      title: 'Research a specific conversation',
      text: 'Paste a Reddit post URL. The agent finds the people in that thread, vets them against your ICP, and prepares drafts positioning your product.',
    },
  },
  'instagram-dm': {
    topic: {
      title: 'Find Instagram prospects',
      text: 'The agent checks people you recently engaged with first, then curated profiles and recent posts from your discovery topics.',
    },
  },
  'twitter-dm': {
    topic: {
      title: 'Find X prospects',
      text: 'The agent searches your configured keywords, timeline, and warm contacts for people matching your ICP.',
    },
  },
};

/**
 * One card of the first step, where the user picks between the sources.
 */
export interface Source {
  /**
   * Handed to `apply` when the card is clicked, so it selects the step that follows.
   */
  mode: Mode;
  name: string;
  text: string;
  bestWhen: string;
  action: string;
}

/**
 * Every platform other than LinkedIn gets the words for Reddit. That fits as long as these two
 * alone have `url` texts, since the dialog asks for the sources only in that case.
 */
export function sources(platform: string): Source[] {
  const onLinkedIn = platform === 'linkedin-outreach';
  // The cards appear in this order. Both modes are returned whatever the platform; whether there
  // is a choice at all is decided by the caller.
  return [
    {
      mode: 'topic',
      name: 'New people matching my audience',
      text: onLinkedIn
        ? 'Search relevant people, roles, discussions, and connections.'
        : 'Search relevant communities, posts, and conversations.',
      bestWhen: 'You need new prospects',
      action: 'Find new prospects →',
    },
    {
      mode: 'url',
      name: onLinkedIn ? 'People from a LinkedIn search or post' : 'People from a specific conversation',
      text: onLinkedIn
        ? 'Begin with a people-search or post URL you already found.'
        : 'Begin with a Reddit post you already found.',
      bestWhen: 'You found a promising conversation',
      action: onLinkedIn ? 'Use a LinkedIn URL →' : 'Use a post URL →',
    },
  ];
}
