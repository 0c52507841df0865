// What is told about a skill before the user decides for it. Stages follow what the agent's run does, in its order:
// whoever changes a run changes them too.

export interface Preview {
  title: string;
  /** What the user gets from the agent. */
  lede: string;
  /** When it runs, who sends, and what limits it. */
  facts: [Fact, Fact, Fact];
  /** What its set-up asks for. */
  asks: string;
  stages: Stage[];
}

type Fact = [label: string, value: string];

export interface Stage {
  /** What the user has of it; `text` says how it works. */
  title: string;
  text: string;
  example?: Example;
}

/** Accounts and texts are invented. */
export interface Example {
  quote: string;
  /** The post or comment that it answers. */
  answers?: { who: string; text: string };
  /** The person whom it weighs up. */
  person?: { who: string; about: string; fit: number };
}

export const HOURLY: Fact = ['Runs', 'hourly'];
export const EVERY_FEW_HOURS: Fact = ['Runs', 'every 1–5 hours'];
export const YOU_SEND: Fact = ['Sends', 'only what you approve'];
export const OR_YOU_APPROVE = 'auto, or after you approve';
