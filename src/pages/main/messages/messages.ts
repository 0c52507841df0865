// Messages to people that agents have drafted. The user reviews and sends them in the queue. The agents'
// cards show how many were sent today.

import { startLinkedInRest } from './linkedin-rest.ts';
import { startProgress } from './progress.ts';
import { messagesChanged } from './refresh.ts';
import { startStanding } from './standing.ts';
import './messages.css';

export { findButton, messageCount, reviewButton } from './cards.ts';
export { linkedinRestBanner } from './linkedin-rest.ts';
export { messageSource } from './source.ts';

export function startMessages(): void {
  startStanding();
  startLinkedInRest();
  startProgress();
  tarvo.onMcpMutated(() => messagesChanged());
}
