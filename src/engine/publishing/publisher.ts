// The part of publishing a text that differs between kinds of agents. Everything else is in
// `publish-text.ts`.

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

/** Which post and person a text answers, and how long they are left alone afterwards. */
export type Answered = Pick<Claim, 'target' | 'targetRest' | 'person' | 'personRest'>;

export interface Publisher<Config = AnyConfig, State extends AgentState = AgentState> {
  /** The site whose login is used for writing. */
  site: LoginPlatform;
  /** The site shows full names, while the settings may contain only a part of the name, or another form. */
  hasFullNames?: true;
  /** For rests that `account-rests.ts` does not know: why the account rests, as a message. */
  rest?(work: PageWork<Config>): string | undefined;
  /**
   * Runs steps on the site that come before `send`. If the site limits the account during them, that is
   * handled.
   */
  onSite?<T>(task: () => Promise<T>): Promise<T>;
  /** Which post and person a text answers. Absent: the agent's texts answer nobody. */
  answers?(context: DraftContext, config: Config): Answered;

  /**
   * Types the text and sends it. `account` is empty if the name is unknown. Throws if the text was not
   * published in the end; with the code `already-answered`, and before anything is typed, if the user has
   * answered by hand. Returns nothing if the site confirms nothing; `find` is used then.
   */
  send(
    work: PageWork<Config>,
    item: PublishItem,
    outgoing: Outgoing,
    account: string,
  ): Promise<Published | undefined>;
  /**
   * Looks for a text that was sent earlier, in the place where it would be. An error means that this is
   * unknown.
   */
  find?(work: PageWork<Config>, item: PublishItem, sent: Sent): Promise<Sighting<Published>>;

  /** Parts that the application itself added to the text, such as a link to its source. */
  added?(item: PublishItem): string[];
  /**
   * Called when the text is sent: stores what the agent has to remember, in addition to the daily counters.
   */
  recordSent?(state: State, item: PublishItem, at: Iso, work: Work<Config>): void;
  /** Called when the site refused the text: undoes what `recordSent` stored, if it is no longer right. */
  undoSent?(state: State, item: PublishItem, work: Work<Config>): void;
  /** Called when the text was seen on the site. */
  recordConfirmed?(state: State, item: PublishItem, published: Published, work: Work<Config>): void;
  /**
   * For agents from earlier versions: the answers in the agent's state, from before the account's book
   * existed.
   */
  earlier?(state: State): Remembered;
  /** The entry in the agent's log. */
  entry(item: PublishItem, published: Published): Omit<StateLogEntry, 'at'>;
}

export interface Sent {
  text: string;
  since: Ms;
  account: string;
}

/** The account to record before the logged-in one is known. Empty means any account. */
export function accountFor(
  { hasFullNames }: Pick<Publisher, 'hasFullNames'>,
  agent: Parameters<typeof accountOf>[0],
): string {
  return hasFullNames ? '' : accountOf(agent);
}
