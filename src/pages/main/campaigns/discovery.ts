// The sources in which a campaign can look for people, in the order on the page.

import { DISCOVERY_SOURCE_IDS, EMAIL_SOURCES, type EmailSource } from '../../../shared/shared.ts';

export const SEARCH_SOURCES = DISCOVERY_SOURCE_IDS.map((id) => ({ id, ...EMAIL_SOURCES[id] }));

/** Why each source suits the campaign, according to the model. */
export type Reasons = Partial<Record<EmailSource, string>>;
