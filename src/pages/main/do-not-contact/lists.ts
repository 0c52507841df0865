// What differs between the two lists: how each site identifies people.

import {
  answerTo,
  type IpcResult,
  type SuppressedLinkedinProfile,
  type SuppressedXProfile,
} from '../../../shared/shared.ts';

export type SuppressionMode = 'linkedin' | 'x';

/** An entry in one of the two lists. */
export type Entry = Partial<SuppressedLinkedinProfile & SuppressedXProfile> & { addedAt: string };

interface Added {
  ok: boolean;
  error?: string;
  /** Lines that could not be read, unchanged. */
  invalid?: string[];
  /** The number of drafts to these people that were cancelled. */
  retracted?: number;
}

interface List {
  kicker: string;
  lede: string;
  explanation: string;
  placeholder: string;
  /** What a line should contain. */
  noun: string;
  nothingValid: string;
  /** Shown when no drafts were cancelled. */
  nothingDropped?: string;
  label(entry: Entry): string;
  /** Undefined when the list could not be loaded, which does not mean that it is empty. */
  read(): Promise<Entry[] | undefined>;
  add(input: string): Promise<Added>;
  /** What happens after a person was removed from the list. */
  afterRemoval: string;
  remove(entry: Entry): Promise<IpcResult<unknown>>;
}

const readable = ({ ok, entries }: { ok: boolean; entries?: Entry[] }) => (ok ? entries : undefined);

const LINKEDIN_PROFILE = 'https://www.linkedin.com/in/mila-brandt/';
const X_PROFILE = 'https://x.com/mila_builds';

export const SUPPRESSION_MODES: Record<SuppressionMode, List> = {
  linkedin: {
    kicker: 'LinkedIn safety',
    lede: 'These people are never messaged and never commented on.',
    explanation:
      'Paste LinkedIn profile URLs, one per line. This list is account-wide: every LinkedIn agent you own skips these people before it writes anything, comment agents included. Any draft already waiting for them is dropped.',
    placeholder: LINKEDIN_PROFILE,
    noun: 'LinkedIn profile URLs',
    nothingValid: `None of that looked like a LinkedIn profile. Use the full URL, like ${LINKEDIN_PROFILE}`,
    label: ({ name, url, slug = '' }) => name || url || slug,
    read: async () => readable(await answerTo(tarvo.listLinkedinSuppression())),
    add: (input) => answerTo(tarvo.addLinkedinSuppression({ input })),
    afterRemoval: 'Agents may comment on their posts and draft messages for them again.',
    remove: ({ slug = '' }) => tarvo.removeLinkedinSuppression({ slug }),
  },
  x: {
    kicker: 'X safety',
    lede: 'These people are never sent a DM by any X agent.',
    explanation:
      'Paste X handles or profile URLs, one per line or separated by commas. This list is account-wide: every X DM agent skips these people before it visits their profile or writes anything. Any draft already waiting for them is dropped.',
    placeholder: `@mila_builds or ${X_PROFILE}`,
    noun: 'X handles or profile URLs',
    nothingValid: `None of that looked like an X account. Use a handle like @mila_builds or a profile URL like ${X_PROFILE}`,
    nothingDropped: 'Added. No queued drafts were waiting for them.',
    label: ({ name, handle }) => `${name ? `${name} · ` : ''}@${handle}`,
    read: async () => readable(await answerTo(tarvo.listXSuppression())),
    add: (input) => answerTo(tarvo.addXSuppression({ input })),
    afterRemoval:
      'Agents may find and draft for them again. Drafts that were dropped when you added them will not come back.',
    remove: ({ handle = '' }) => tarvo.removeXSuppression({ handle }),
  },
};
