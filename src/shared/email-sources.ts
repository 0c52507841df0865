// Where campaigns find businesses and people, and the basic facts about each source. `ARCHITECTURE.md` says
// what else a new source needs.

import type { EmailSource } from './records/records.ts';

interface SourceFacts {
  /** Name of the source in the list from which the user chooses. */
  label: string;
  /** Name shown next to a person who was found there. Default: `label`. */
  shortLabel?: string;
  blurb: string;
  /** What the source is good for, as a sentence for the model that recommends sources. */
  suits: string;
}

/** All sources, in display order. */
export const EMAIL_SOURCES: Record<EmailSource, SourceFacts> = {
  'google-local': {
    label: 'Google business search',
    shortLabel: 'Google',
    blurb: 'Local operators by category and city: restaurants, clinics, contractors, laundromats.',
    suits:
      'Google Local is best for restaurants, laundromats, contractors, clinics, retail, and other location-based small businesses.',
  },
  'product-hunt': {
    label: 'Product Hunt',
    blurb: 'Recently launched software companies and the founders behind them.',
    suits: 'Product Hunt is for software launches.',
  },
  'hacker-news': {
    label: 'Hacker News',
    blurb: 'Technical founders and builders posting about the problems you solve.',
    suits: 'Hacker News is for technical founders.',
  },
  github: {
    label: 'GitHub',
    blurb: 'Developer-focused companies and maintainers with public business signals.',
    suits: 'GitHub is for developer products and open-source companies.',
  },
};

export const DISCOVERY_SOURCE_IDS = Object.keys(EMAIL_SOURCES) as EmailSource[];
