// Defaults of e-mail campaigns and their business profile.

import type { EmailSequenceStep } from './records/records.ts';
import type { ResearchSchedule } from './requests/requests.ts';

export const EMAIL_TONE = 'warm and direct';

/** A shorter description says too little about a business, or about whom to write to. */
export const MIN_DESCRIPTION = 20;

/** The hint for a first e-mail without special wishes of the user. */
export const FIRST_EMAIL_HINT = 'initial cold email';

export const DEFAULT_SEQUENCE: EmailSequenceStep[] = [
  { waitDays: 0, promptHint: FIRST_EMAIL_HINT },
  { waitDays: 3, promptHint: 'gentle bump, reference the first email briefly' },
  { waitDays: 7, promptHint: 'last check-in, offer to close the loop, no pressure' },
];

export const SEND_WINDOW = { sendWindowStart: '09:00', sendWindowEnd: '16:00' };

/** By default, research runs at night, when nobody needs the computer. */
export const RESEARCH_SCHEDULE: ResearchSchedule = {
  enabled: true,
  windowStart: '02:00',
  windowEnd: '07:00',
  timezone: 'local',
};
