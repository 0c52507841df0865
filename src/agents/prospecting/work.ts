// What the steps shared by all prospecting agents work with.

import type { PageWork } from '../../engine/engine.ts';
import type { LlmChat } from '../../generation/generation.ts';
import type { Outreach } from '../../outreach/outreach.ts';
import type { AgentState, DmKey, Iso, OutreachConfig, PlatformKey } from '../../shared/shared.ts';
import type { StateFile } from '../common/common.ts';
import type { People } from './people.ts';

/** The services that an agent gets once, at the start. */
export interface ProspectingServices {
  chat: LlmChat;
  outreach: Outreach;
  /**
   * Resolves to the text of a web site. Rejects if the site cannot be read, or leads into the user's own
   * network.
   */
  readSite(url: string): Promise<string>;
}

export interface ProspectingState extends AgentState {
  restingSources?: Record<string, Iso>;
}

/** The differences between one kind of agent and another. */
export interface ProspectingKind<
  State extends ProspectingState = ProspectingState,
  Key extends PlatformKey = DmKey,
> extends StateFile<State> {
  platform: Key;
  /** The person's name in lines for the user, such as "@mila". */
  nameOf(handle: string): string;
  /** The agent finds its earlier texts where they were stored, so its memory needs no copies. */
  hasOwnTexts?: true;
}

/** A run, or a search for one person. */
export type Prospecting<Config extends OutreachConfig = OutreachConfig> = PageWork<Config> &
  ProspectingServices & {
    kind: ProspectingKind;
    people: People;
  };
