// What the user is told about a skill before they choose it. Stages follow the agent's run, in its order:
// when you change a run, change them too.

export interface Preview {
  title: string;
  /** What the user gets from the agent. */
  lede: string;
  /** When the agent runs, who sends, and what limits it. */
  facts: [Fact, Fact, Fact];
  /** What the agent's set-up asks for. */
  asks: string;
  stages: Stage[];
}

type Fact = [label: string, value: string];

export interface Stage {
  /** What the user gets from this stage; `text` says how it works. */
  title: string;
  text: string;
  example?: Example;
}

/** Accounts and texts are invented. */
export interface Example {
  quote: string;
  /** The post or comment that the example answers. */
  answers?: { who: string; text: string };
  /** The person whom the agent rates. */
  person?: { who: string; about: string; fit: number };
}

export const HOURLY: Fact = ['Runs', 'hourly'];
export const EVERY_FEW_HOURS: Fact = ['Runs', 'every 1–5 hours'];
export const YOU_SEND: Fact = ['Sends', 'only what you approve'];
export const OR_YOU_APPROVE = 'auto, or after you approve';
