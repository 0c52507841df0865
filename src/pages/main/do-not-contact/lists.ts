// What differs between the two lists: how each site identifies people.

import {
  answerTo,
  type IpcResult,
  type Refusal,
  type SuppressedEmail,
  type SuppressedLinkedinProfile,
  type SuppressedXProfile,
} from '../../../shared/shared.ts';

type Added = { ok: true; invalid: string[]; retracted?: number } | (Refusal & { invalid?: string[] });

export interface PeopleList<Entry> {
  /** Begins the ids of the dialog and its parts. */
  id: string;
  kicker: string;
  title: string;
  lede: string;
  explanation: string;
  placeholder: string;
  empty: string;
  /** What a line should contain. */
  noun: string;
  nothingValid: string;
  /** Shown when no drafts were cancelled. */
  nothingDropped?: string;
  /** What the table shows of each entry; the first column names it. */
  columns: Record<string, (entry: Entry) => string>;
  /** Undefined when the list could not be loaded, which does not mean that it is empty. */
  read(): Promise<Entry[] | undefined>;
  /** `invalid` are the lines that could not be read, `retracted` the drafts to these people that were dropped. */
  add(input: string): Promise<Added>;
  /** What happens after a person was removed from the list. */
  afterRemoval: string;
  /** `told` is what the user has to know about it. */
  remove(entry: Entry): Promise<IpcResult<{ told?: string }>>;
}

const readable = <Entry>({ ok, entries }: { ok: boolean; entries?: Entry[] }) => (ok ? entries : undefined);

function dateOf(time: string): string {
  const at = Date.parse(time);
  return Number.isNaN(at) ? '—' : new Date(at).toLocaleDateString();
}

const LINKEDIN_PROFILE = 'https://www.linkedin.com/in/mila-brandt/';
const X_PROFILE = 'https://x.com/mila_builds';

const linkedin: PeopleList<SuppressedLinkedinProfile> = {
  id: 'suppression',
  kicker: 'LinkedIn safety',
  title: 'Do not contact',
  lede: 'These people are never messaged and never commented on.',
  explanation:
    'Paste LinkedIn profile URLs, one per line. This list is account-wide: every LinkedIn agent you own skips these people before it writes anything, comment agents included. Any draft already waiting for them is dropped.',
  placeholder: LINKEDIN_PROFILE,
  empty: 'Nobody on the list yet.',
  noun: 'LinkedIn profile URLs',
  nothingValid: `None of that looked like a LinkedIn profile. Use the full URL, like ${LINKEDIN_PROFILE}`,
  columns: {
    Profile: ({ name, url, slug }) => name || url || slug,
    Added: ({ addedAt }) => dateOf(addedAt),
  },
  read: async () => readable(await answerTo(tarvo.listLinkedinSuppression())),
  add: (input) => answerTo(tarvo.addLinkedinSuppression({ input })),
  afterRemoval: 'Agents may comment on their posts and draft messages for them again.',
  remove: ({ slug }) => tarvo.removeLinkedinSuppression({ slug }),
};

const x: PeopleList<SuppressedXProfile> = {
  id: 'suppression',
  kicker: 'X safety',
  title: 'Do not contact',
  lede: 'These people are never sent a DM by any X agent.',
  explanation:
    'Paste X handles or profile URLs, one per line or separated by commas. This list is account-wide: every X DM agent skips these people before it visits their profile or writes anything. Any draft already waiting for them is dropped.',
  placeholder: `@mila_builds or ${X_PROFILE}`,
  empty: 'Nobody on the list yet.',
  noun: 'X handles or profile URLs',
  nothingValid: `None of that looked like an X account. Use a handle like @mila_builds or a profile URL like ${X_PROFILE}`,
  nothingDropped: 'Added. No queued drafts were waiting for them.',
  columns: {
    Profile: ({ name, handle }) => `${name ? `${name} · ` : ''}@${handle}`,
    Added: ({ addedAt }) => dateOf(addedAt),
  },
  read: async () => readable(await answerTo(tarvo.listXSuppression())),
  add: (input) => answerTo(tarvo.addXSuppression({ input })),
  afterRemoval:
    'Agents may find and draft for them again. Drafts that were dropped when you added them will not come back.',
  remove: ({ handle }) => tarvo.removeXSuppression({ handle }),
};

const ADDRESSES = /[^\s,;<>()"']+@[^\s,;<>()"']+/g;

const email: PeopleList<SuppressedEmail> = {
  id: 'email-suppression',
  kicker: 'Sending safety',
  title: 'Suppression list',
  lede: 'These addresses are excluded from every campaign.',
  explanation:
    'Addresses here are never emailed. Add replies, unsubscribes, or bounced addresses manually in this release.',
  placeholder: 'jonas@praxis-brandt.example',
  empty: 'No suppressed addresses.',
  noun: 'email addresses',
  nothingValid: 'Enter a valid email address.',
  columns: {
    Email: ({ email: address }) => address,
    Reason: ({ reason }) => reason || 'manual',
    Date: ({ created_at: at }) => dateOf(at),
  },
  read: async () => readable(await answerTo(tarvo.listEmailSuppression())),
  async add(input) {
    // East Asian keyboards write "＠" and "、", Arabic ones "،". Right-to-left texts also contain invisible marks.
    const text = input
      .normalize('NFKC')
      .replace(/\p{Cf}/gu, '')
      .replace(/[、،؛]/g, ',');
    const lines = text.split(/[\n,;]/).map((line) => line.trim());
    const invalid = lines.filter((line) => line && line.search(ADDRESSES) < 0);
    let isAnyAdded = false;
    for (const address of text.match(ADDRESSES) ?? []) {
      const answer = await answerTo(tarvo.addEmailSuppression({ email: address }));
      if (answer.ok) isAnyAdded = true;
      else if (answer.code === 'invalid') invalid.push(address);
      else return answer;
    }
    return { ok: isAnyAdded, invalid };
  },
  afterRemoval: 'Every campaign may write to this address again.',
  async remove({ email: address }) {
    const answer = await answerTo(tarvo.removeEmailSuppression({ email: address }));
    const told = `${address} may get emails again. Their profile stays on the LinkedIn do-not-contact list.`;
    return answer.ok && answer.isOnLinkedinList ? { ok: true, told } : answer;
  },
};

export const PEOPLE_LISTS = { linkedin, x, email };
