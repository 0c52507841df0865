// Finds the agent that is the business profile.

import type { LiveAgent } from '../../../shared/shared.ts';
import { emailAgents } from '../emails/emails.ts';

export function outreachProfile(): LiveAgent | undefined {
  return emailAgents()[0];
}
