// The sources in which a campaign can look for people, in the order on the page.

import {
  DISCOVERY_SOURCE_IDS,
  EMAIL_SOURCES,
  type EmailSource,
  type ResearchPlan,
} from '../../../shared/shared.ts';

export const SEARCH_SOURCES = DISCOVERY_SOURCE_IDS.map((id) => ({ id, ...EMAIL_SOURCES[id] }));

/** Why each source suits the campaign, according to the model. */
export type Reasons = Partial<Record<EmailSource, string>>;

/** False for the standard plan, which stands in when the model gave none: it names Google, but nothing to search for. */
export const isWorkedOut = ({ sources, localSearchQueries }: ResearchPlan): boolean =>
  localSearchQueries.length > 0 || sources.every(({ id }) => id !== 'google-local');
