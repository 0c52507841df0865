// Describes the user's ideal customer to the model, and counts how many words of that occur in a stranger's
// text.

import { STOPWORDS } from '../../generation/generation.ts';
import { type IcpProfile, type OutreachConfig, textWeight } from '../../shared/shared.ts';

type Whom = Pick<OutreachConfig, 'icpDescription' | 'icpProfile'>;

/** The ideal customer's description, for the question how well a person fits. */
export function icpText({ icpDescription, icpProfile }: Whom): string {
  const { expandedDescription, examplePersonas, positiveSignals, negativeSignals, productSummary } =
    icpProfile ?? ({} as Partial<IcpProfile>);
  const signals = (title: string, list?: string[]) => list?.length && `${title}: ${list.join('; ')}`;
  return [
    `ICP: ${expandedDescription || icpDescription}`,
    examplePersonas?.length && ['Target personas:', ...examplePersonas.map((one) => `- ${one}`)].join('\n'),
    signals('Positive signals', positiveSignals),
    signals('Negative signals (disqualifiers)', negativeSignals),
    productSummary && `Our product: ${productSummary}`,
  ]
    .filter(Boolean)
    .join('\n');
}

/** The important words in the description of whom the user looks for, each once. */
export function icpTokens({ icpDescription, icpProfile, keywords }: Whom & { keywords: string[] }): string[] {
  const { searchKeywords = [], positiveSignals = [] } = icpProfile ?? {};
  const words = [icpDescription, ...keywords, ...searchKeywords, ...positiveSignals]
    .join(' ')
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}#@]+/u);
  return [...new Set(words)].filter((word) => textWeight(word) > 2 && !STOPWORDS.has(word));
}

/** How many of the words occur in a text. This is only used to decide who is looked at first. */
export function heuristicScore(text: string, tokens: string[]): number {
  const searched = text.toLowerCase();
  return tokens.filter((token) => searched.includes(token)).length;
}
