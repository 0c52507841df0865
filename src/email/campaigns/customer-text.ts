// The description of a campaign's target group, with which every prompt about its people begins.

import type { EmailOutreachConfig } from '../../shared/shared.ts';

export type Customer = Pick<EmailOutreachConfig, 'icpDescription' | 'icpProfile' | 'contactQualityRules'>;

/**
 * Parts without text become falsy entries, which the filter drops, so no label stands alone. The
 * ICP line is the exception: its label makes it truthy, so it stays even when both descriptions
 * are empty.
 */
export function customerText({ icpDescription, icpProfile: icp, contactQualityRules }: Customer): string {
  const named = (name: string, text: string | undefined) => text && `${name}: ${text}`;
  // An empty list of personas joins to an empty string, so its heading is dropped too.
  const personas = icp?.examplePersonas?.map((persona) => `\n- ${persona}`).join('');
  return [
    `ICP: ${icp?.expandedDescription || icpDescription}`,
    personas && `Target personas:${personas}`,
    named('Positive signals', icp?.positiveSignals?.join('; ')),
    named('Negative signals (disqualifiers)', icp?.negativeSignals?.join('; ')),
    named('Our product', icp?.productSummary),
    named('Contact-quality rules', contactQualityRules),
  ]
    .filter(Boolean)
    .join('\n');
}
