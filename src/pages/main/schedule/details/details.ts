// The dialogs of the calendar: what an agent did, what it will do and how to change that, and a new post.

import type { CalendarEvent } from '../../../../shared/shared.ts';
import { canPublishPost } from '../writers.ts';
import { openComposeModal } from './compose.ts';
import { openCompleted, openDraftingRun, openSentMessage } from './done.ts';
import { openEmail } from './email.ts';
import type { EventOf } from './frame.ts';
import { openPost } from './post.ts';
import { openRun } from './run.ts';
import './details.css';

export { openComposeModal } from './compose.ts';

type Opens = { [Kind in CalendarEvent['kind']]: (event: EventOf<Kind>) => void };

const OPENS: Opens = {
  completed: openCompleted,
  'outreach-sent': openSentMessage,
  'outreach-run': openDraftingRun,
  'scheduled-post': openPost,
  'scheduled-email': openEmail,
  'scheduled-run'(run) {
    // If the agent publishes posts, the user can write one that replaces the run.
    const takesPost = ['scheduled', 'paused'].includes(run.status) && canPublishPost(run);
    if (takesPost) openComposeModal({ at: run.ts, agentIds: [run.agentId], run });
    else openRun(run, openEvent);
  },
};

export function openEvent(event: CalendarEvent): void {
  (OPENS[event.kind] as (event: CalendarEvent) => void)(event);
}
