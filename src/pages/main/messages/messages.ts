// Messages to people that agents drafted: the user reviews them in the queue, sends them, and sees on the agents'
// cards how many went out today.

import { onFilter } from '../queue/queue.ts';
import { startProgress } from './progress.ts';
import { messagesChanged } from './refresh.ts';
import { startStanding } from './standing.ts';
import { noteContext } from './tools.ts';
import './messages.css';

export { findButton, messageCount, reviewButton } from './cards.ts';
export { messageSource } from './source.ts';

export function startMessages(): void {
  startStanding();
  startProgress();
  onFilter(noteContext);
  tarvo.onMcpMutated(() => messagesChanged());
}
