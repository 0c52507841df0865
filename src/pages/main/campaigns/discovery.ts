// The places where a campaign can look for people, in the order in which they are shown.

import type { EmailSource } from '../../../shared/shared.ts';

export const EO_DISCOVERY_SOURCES: readonly { id: EmailSource; label: string; blurb: string }[] = [
  {
    id: 'google-local',
    label: 'Google business search',
    blurb: 'Local operators by category and city: restaurants, clinics, contractors, laundromats.',
  },
  {
    id: 'product-hunt',
    label: 'Product Hunt',
    blurb: 'Recently launched software companies and the founders behind them.',
  },
  {
    id: 'hacker-news',
    label: 'Hacker News',
    blurb: 'Technical founders and builders posting about the problems you solve.',
  },
  {
    id: 'github',
    label: 'GitHub',
    blurb: 'Developer-focused companies and maintainers with public business signals.',
  },
];

/** Why each of them suits the campaign, as the model says. */
export type Reasons = Partial<Record<EmailSource, string>>;
