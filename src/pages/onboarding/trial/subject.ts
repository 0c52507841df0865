// What the trial needs to know about each kind of agent: what it looks for, and the contents of its requests.
// `stage.ts` does the rest.

import type { IpcResult, Refusal } from '../../../shared/shared.ts';

export interface Kind {
  /** The site's name for the user. */
  site: string;
  intro: string;
  searching: string;
  /** True if the agent uses the browser, so that the user can watch. Other kinds only call the model. */
  isLive: boolean;
  writes: 'reply' | 'comment' | 'post' | 'dm';
  draft: { title: string; hint?: string; badge: string };
  /** The recommended maximum of characters; `site` means the site's own limit. */
  limit?: number | 'site';
  /** The label of the button that saves the agent while one of its texts is waiting for review. */
  launch?: string;
  /** Whether the card shows the model that wrote the text. */
  namesModel?: true;
  /** Absent if nothing is published from here. The texts contain the name of the place. */
  publishing?: {
    button: string;
    /** What the button does. */
    hint: string;
    doing(where: string): string;
    done(where: string): string;
    failed: string;
  };
  /** Finds something to answer, or lets the agent write a post. Throws a message or a `Nudge`. */
  begin(skipped: string[]): Promise<Subject>;
}

export interface Subject {
  found?: Found;
  /** The text, if the search has already written it. */
  written?: Written;
  write(): Promise<Written>;
  /** Publishes the approved text. */
  publish?(text: string): Promise<IpcResult>;
  /** Saves a change to the draft in the queue. */
  keep?(text: string, title?: string): Promise<IpcResult>;
}

export interface Found {
  /** The id that the next search has to exclude. */
  id?: string;
  /** Shown above the browser: "Found a post in r/SaaS". */
  headline: string;
  where: string;
  /** Shown next to the headline. */
  note?: string;
  url?: string;
  title?: string;
  text: string;
  /** The answered comment, if the answer is not to the post itself. */
  comment?: { author: string; text: string };
  /** Why the agent has chosen this post. */
  reason?: string;
}

export interface Written {
  text: string;
  title?: string;
  /** The versions to choose from. */
  options?: string[];
  /** Why there is no text. */
  reason?: string;
  /** Remarks for the user about the text. */
  remarks?: string[];
}

/** The search could not start or found nothing, but nothing is broken. The user is told what to change. */
export class Nudge extends Error {
  readonly title: string;

  constructor(title: string, text: string) {
    super(text);
    this.title = title;
  }
}

/**
 * What the user has to change before another attempt makes sense: the account in the agent's settings, which is not
 * the one that is logged in, or the login.
 */
export type Mend = 'account' | 'login';

export const mendFor = ({ code }: { code?: string }): Mend | undefined =>
  code === 'other-account' ? 'account' : code === 'login_required' ? 'login' : undefined;

export class NeedsMend extends Error {
  readonly mend: Mend;

  constructor(text: string | undefined, mend: Mend) {
    super(text);
    this.mend = mend;
  }
}

export function valueOrThrow<Answer extends { ok: boolean }>(
  answer: Answer,
  otherwise = 'Something went wrong.',
): Extract<Answer, { ok: true }> {
  if (answer.ok) return answer as Extract<Answer, { ok: true }>;
  const { error, code } = answer as Refusal;
  const mend = mendFor({ code });
  if (mend) throw new NeedsMend(error, mend);
  throw new Error(error || otherwise);
}
