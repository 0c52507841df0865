// What the trial needs to know about each kind of agent. A kind says what it looks for and what its requests
// hold; the stage does the rest.

import type { IpcResult, Refusal } from '../../../shared/shared.ts';

export interface Kind {
  /** The site's name, as its users say it. */
  site: string;
  intro: string;
  searching: string;
  /** The agent looks around in the browser, which is worth watching; other kinds only think. */
  isLive: boolean;
  writes: 'reply' | 'comment' | 'post' | 'dm';
  draft: { title: string; hint?: string; badge: string };
  /** Characters that a text of this kind should have at most; `site`: as many as the site takes. */
  limit?: number | 'site';
  /** Label of the button that saves the agent, when a text of it waits for the user. */
  launch?: string;
  /** The card names the model that wrote the text. */
  namesModel?: true;
  /** Absent where nothing is published from here. The texts name where it is published. */
  publishing?: {
    button: string;
    /** What the button does. */
    hint: string;
    doing(where: string): string;
    done(where: string): string;
    failed: string;
  };
  /** Finds something to write for, or has something written; throws a sentence, or a `Nudge`. */
  begin(skipped: string[]): Promise<Subject>;
}

export interface Subject {
  found?: Found;
  /** A text that was written together with the search. */
  written?: Written;
  write(): Promise<Written>;
  /** Publishes what the user approved. */
  publish?(text: string): Promise<IpcResult>;
  /** Stores a change of the draft, where it waits in the queue. */
  keep?(text: string, title?: string): Promise<IpcResult>;
}

export interface Found {
  /** The id that the next search leaves out. */
  id?: string;
  /** Above the browser: "Found a post in r/SaaS". */
  headline: string;
  where: string;
  /** Shown beside the headline. */
  note?: string;
  url?: string;
  title?: string;
  text: string;
  /** The comment that is answered, when it is not the post itself. */
  comment?: { author: string; text: string };
  /** Why the agent chose this one. */
  reason?: string;
}

export interface Written {
  text: string;
  title?: string;
  /** Versions to choose from. */
  options?: string[];
  /** Why there is no text. */
  reason?: string;
  /** What the user should know about the text. */
  remarks?: string[];
}

/** Nothing was found at once, which is no failure: the user is told what to change. */
export class Nudge extends Error {
  readonly title: string;

  constructor(title: string, text: string) {
    super(text);
    this.title = title;
  }
}

/** The site is logged in with another account than the agent's settings say. */
export const OTHER_ACCOUNT = 'other-account';

export class WrongAccount extends Error {}

export function sure<Answer extends { ok: boolean }>(
  answer: Answer,
  otherwise = 'Something went wrong.',
): Extract<Answer, { ok: true }> {
  if (answer.ok) return answer as Extract<Answer, { ok: true }>;
  const { error, code } = answer as Refusal;
  if (code === OTHER_ACCOUNT) throw new WrongAccount(error);
  throw new Error(error || otherwise);
}
