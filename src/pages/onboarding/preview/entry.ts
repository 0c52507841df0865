// The descriptions of the skills from which the user can choose. The stages describe the agent's run in its
// order, so update them when you change a run.

export interface Preview {
  title: string;
  /** What the agent does for the user. */
  lede: string;
  /** When the agent runs, who sends its texts, and what limits it. */
  facts: [Fact, Fact, Fact];
  /** What the set-up asks for. */
  asks: string;
  stages: Stage[];
}

type Fact = [label: string, value: string];

export interface Stage {
  /** The result of this stage; `text` describes how it works. */
  title: string;
  text: string;
  example?: Example;
}

/** The accounts and texts are invented. */
export interface Example {
  quote: string;
  /** The post or comment that is answered in the example. */
  answers?: { who: string; text: string };
  /** The person whom the agent evaluates. */
  person?: { who: string; about: string; fit: number };
}

export const HOURLY: Fact = ['Runs', 'hourly'];
export const EVERY_FEW_HOURS: Fact = ['Runs', 'every 1–5 hours'];
export const YOU_SEND: Fact = ['Sends', 'only what you approve'];
export const OR_YOU_APPROVE = 'auto, or after you approve';
