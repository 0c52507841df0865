// What the agents' cards show. The entries of each list are in the order of the card. To add something to the
// cards, add an entry: a function that gets the agent, and returns undefined when there is nothing to show.
//
//   export function draftsButton({ id }: LiveAgent) {
//     const count = drafts.get(id)?.length;
//     return count
//       ? html`<button class="icon-button" aria-label="Review approvals" data-tip="Review approvals" @click=${() => review(id)}>
//           ${icon('inbox')}<span class="badge number">${count}</span>
//         </button>`
//       : undefined;
//   }
//
// When the result changes, call `agentChanged(id)`, which draws this one card again.

import {
  blockedBanner,
  type CardLists,
  deleteItem,
  duplicateItem,
  editItem,
  failureBanner,
  healthBanner,
  loginBanner,
  modeItem,
  researchBadge,
  stopButton,
} from './agents/agents.ts';
import { draftsButton, generateButton } from './drafts/drafts.ts';
import { editWithAiItem } from './edit-chat/edit-chat.ts';
import { learningsItem } from './learnings/learnings.ts';
import { findButton, linkedinRestBanner, messageCount, reviewButton } from './messages/messages.ts';
import { ownedPostBanner, redditNurtureBanner, redditRemovedBanner } from './own-posts/own-posts.ts';
import { peopleButton } from './people/people.ts';
import { failedPlansBanner } from './schedule/schedule.ts';

export const onCards: CardLists = {
  badges: [researchBadge],
  buttons: [draftsButton, peopleButton, generateButton, reviewButton, findButton, stopButton],
  menu: [editWithAiItem, editItem, modeItem, learningsItem, duplicateItem, deleteItem],
  counts: [messageCount],
  banners: [
    loginBanner,
    blockedBanner,
    linkedinRestBanner,
    redditRemovedBanner,
    redditNurtureBanner,
    ownedPostBanner,
    healthBanner,
    failedPlansBanner,
    failureBanner,
  ],
};
