// The script for the pages of the stand-in.

import { loadMoreWhileScrolling } from '../../feed/client/more.ts';
import { drawChat, openConversation } from './chat.ts';
import { addCommentBox } from './comment-box.ts';

// Module scripts run once the document is parsed, so these loops find all elements of the page as
// it was served. Elements added later get no handler here.
for (const form of document.querySelectorAll<HTMLFormElement>('[data-post]')) addCommentBox(form);
for (const place of document.querySelectorAll<HTMLElement>('[data-chat]')) {
  drawChat(place, place.dataset.chat ?? '');
}
for (const button of document.querySelectorAll<HTMLElement>('[data-message]')) {
  button.onclick = () => openConversation(button.dataset.message ?? '');
}
for (const button of document.querySelectorAll<HTMLElement>('[data-unfold]')) {
  button.onclick = () => {
    const folded = button.parentElement?.querySelector('template');
    // Moving the template's content out of it is what makes the browser render the folded
    // comments.
    folded?.replaceWith(folded.content);
    button.remove();
  };
}
loadMoreWhileScrolling();
