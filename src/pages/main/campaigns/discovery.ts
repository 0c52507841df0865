// The places where a campaign can look for people, in the order in which they are shown.

import { DISCOVERY_SOURCE_IDS, EMAIL_SOURCES, type EmailSource } from '../../../shared/shared.ts';

export const EO_DISCOVERY_SOURCES = DISCOVERY_SOURCE_IDS.map((id) => ({ id, ...EMAIL_SOURCES[id] }));

/** Why each source suits the campaign, as the model says. */
export type Reasons = Partial<Record<EmailSource, string>>;
