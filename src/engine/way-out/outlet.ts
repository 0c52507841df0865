// What a kind of agent brings along to get its texts out. Everything else is the same for all kinds, and
// stands in `bring-out.ts`.

import type { LoginPlatform } from '../../browser/browser.ts';
import type { Claim, Remembered } from '../../outreach/outreach.ts';
import {
  type AgentState,
  accountOf,
  type DraftContext,
  type Iso,
  type Ms,
  type StateLogEntry,
} from '../../shared/shared.ts';
import type { Outgoing, Sighting } from '../../sites/sites.ts';
import type { Published, PublishItem } from '../contract/publication.ts';
import type { AnyConfig, PageWork, Work } from '../contract/work.ts';

/** Whom and what a text answers, and for how long they are left alone then. */
export type Answered = Pick<Claim, 'target' | 'targetRest' | 'person' | 'personRest'>;

export interface Outlet<Config = AnyConfig, State extends AgentState = AgentState> {
  /** The site whose login the agent writes through. */
  site: LoginPlatform;
  /** The site shows people's names in full, while the settings may have a part of it, or another one. */
  hasFullNames?: true;
  /** Why the account rests, as a sentence, where a site has rests that `account-rests.ts` does not know. */
  rest?(work: PageWork<Config>): string | undefined;
  /** Does what comes before `send` on the site, and heeds what the site says against the account. */
  onSite?<T>(task: () => Promise<T>): Promise<T>;
  /** Whom and what a text answers. Absent: the agent's texts answer nobody. */
  answers?(context: DraftContext, config: Config): Answered;

  /**
   * Types the text and sends it, as `account`, which is empty where the name is not known. Throws when the
   * text is not published in the end; if the user has answered by hand, with the code `already-answered` and
   * before anything is typed. Returns nothing where the site confirms nothing: then `find` looks for the
   * text.
   */
  send(
    work: PageWork<Config>,
    item: PublishItem,
    outgoing: Outgoing,
    account: string,
  ): Promise<Published | undefined>;
  /** Looks for words that were sent earlier, where they would stand. A failure tells nothing of them. */
  find?(work: PageWork<Config>, item: PublishItem, sent: Sent): Promise<Sighting<Published>>;

  /** What the application itself put into the text, such as the address of its source. */
  added?(item: PublishItem): string[];
  /** The text is on its way: notes what the agent remembers of it, beside the counters of the day. */
  enter?(state: State, item: PublishItem, at: Iso, work: Work<Config>): void;
  /** The site refused the text: takes back what would be wrong then. */
  takeBack?(state: State, item: PublishItem, work: Work<Config>): void;
  /** The text was seen to stand there. */
  arrived?(state: State, item: PublishItem, published: Published, work: Work<Config>): void;
  /** What the agent answered before there was a book of the account, read from its state. */
  earlier?(state: State): Remembered;
  /** The line about the text in the agent's log. */
  entry(item: PublishItem, published: Published): Omit<StateLogEntry, 'at'>;
}

export interface Sent {
  text: string;
  since: Ms;
  account: string;
}

/** The account under which a text is entered before the logged-in one is known; empty stands for all. */
export function accountFor(
  { hasFullNames }: Pick<Outlet, 'hasFullNames'>,
  agent: Parameters<typeof accountOf>[0],
): string {
  return hasFullNames ? '' : accountOf(agent);
}
