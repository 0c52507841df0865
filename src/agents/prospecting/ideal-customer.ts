// Whom the user wants to reach, as models read it, and how much of it a stranger's text shows at first sight.

import { STOPWORDS } from '../../generation/generation.ts';
import { type IcpProfile, type OutreachConfig, textWeight } from '../../shared/shared.ts';

type Whom = Pick<OutreachConfig, 'icpDescription' | 'icpProfile'>;

/** For the question how well somebody fits. */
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

/** The telling words of what the user looks for, each once. */
export function icpTokens({ icpDescription, icpProfile, keywords }: Whom & { keywords: string[] }): string[] {
  const { searchKeywords = [], positiveSignals = [] } = icpProfile ?? {};
  const words = [icpDescription, ...keywords, ...searchKeywords, ...positiveSignals]
    .join(' ')
    .toLowerCase()
    .split(/[^\p{L}\p{M}\p{N}#@]+/u);
  return [...new Set(words)].filter((word) => textWeight(word) > 2 && !STOPWORDS.has(word));
}

/** How many of them a text holds: enough to say who is looked at first. */
export function heuristicScore(text: string, tokens: string[]): number {
  const searched = text.toLowerCase();
  return tokens.filter((token) => searched.includes(token)).length;
}
