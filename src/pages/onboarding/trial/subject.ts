// What a trial of any kind of agent is about. A kind says what it looks for and what its requests hold; the stage
// does the rest.

import type { IpcResult, Refusal } from '../../../shared/shared.ts';

export interface Kind {
  /** As its users call it. */
  site: string;
  intro: string;
  searching: string;
  /** It looks around in the browser, which is worth watching; others only think. */
  isLive: boolean;
  writes: 'reply' | 'comment' | 'post' | 'dm';
  draft: { title: string; hint?: string; badge: string };
  /** Characters that a text of this kind should have at most; `site`: as many as the site takes. */
  limit?: number | 'site';
  /** On the button that saves the agent, when something of it waits for the user. */
  launch?: string;
  /** The card names the model that wrote it. */
  namesModel?: true;
  /** Absent where nothing goes out from here. The texts name where it goes. */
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
  /** What was written together with the search. */
  written?: Written;
  write(): Promise<Written>;
  /** Brings out what the user approved. */
  publish?(text: string): Promise<IpcResult>;
  /** Where the draft waits for the user: takes a change of it. */
  keep?(text: string, title?: string): Promise<IpcResult>;
}

export interface Found {
  /** What the next search leaves out. */
  id?: string;
  /** Above the browser: "Found a post in r/SaaS". */
  headline: string;
  where: string;
  /** Beside it. */
  note?: string;
  url?: string;
  title?: string;
  text: string;
  /** What is answered, when it is not the post itself. */
  comment?: { author: string; text: string };
  /** Why just this. */
  reason?: string;
}

export interface Written {
  text: string;
  title?: string;
  /** Versions to choose from. */
  options?: string[];
  /** Why there is no text. */
  reason?: string;
  /** What to know about it. */
  remarks?: string[];
}

/** Finding nothing at once is no failure. */
export class Nudge extends Error {
  readonly title: string;

  constructor(title: string, text: string) {
    super(text);
    this.title = title;
  }
}

/** The site is logged in as somebody else than the agent's settings say. */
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
