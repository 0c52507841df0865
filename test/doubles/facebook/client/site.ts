// The script for the pages of the stand-in.

import { forgetWhatIsOutOfView } from '../../feed/client/forget.ts';
import { loadMoreWhileScrolling } from '../../feed/client/more.ts';
import { addCommentBox, addOtherBox } from './comment-box.ts';
import { button, settings } from './settings.ts';

for (const chat of document.querySelectorAll<HTMLElement>('[data-chat]')) {
  chat.append(chat.dataset.chat ?? '');
  addOtherBox(chat, 'Message');
}
/**
 * Fills only forms that are still empty, so it can run over the whole document again after
 * comments unfold without giving a form a second editor.
 */
const addReplyBoxes = (root: ParentNode) => {
  for (const form of root.querySelectorAll<HTMLElement>('[data-reply-to]')) {
    if (!form.childElementCount) addOtherBox(form, `Reply to ${form.dataset.replyTo}`);
  }
};
addReplyBoxes(document);
/**
 * This list does not grow. Posts in lists come without such a form, so a click on their "Comment"
 * finds nothing here and opens the post's own page.
 */
const boxes = document.querySelectorAll<HTMLFormElement>('[data-comment-on]');
for (const form of boxes) if (!form.hidden) addCommentBox(form);

loadMoreWhileScrolling();
forgetWhatIsOutOfView('[role="feed"]');

document.addEventListener('click', ({ target }) => {
  const control = (target as Element).closest<HTMLElement>('[role="button"]');
  if (!control) return;
  const { text, opens, unfold } = control.dataset;
  if (text !== undefined) control.parentElement?.replaceChildren(text);
  if (opens) {
    const form = [...boxes].find(({ dataset }) => dataset.commentOn === opens);
    if (!form) location.assign(`/permalink.php?story_fbid=${opens}&id=1`);
    else if (form.hidden) {
      // Once the form is visible, further clicks on "Comment" skip this branch and add no second
      // editor.
      form.hidden = false;
      addCommentBox(form);
    }
  }
  // `data-unfold` has no value and reads as an empty string, hence the comparison with undefined.
  // Forms inside a template are not found by `querySelectorAll`, so they get their editors only
  // after its content has moved into the page.
  const folded = unfold !== undefined && control.parentElement?.querySelector('template');
  if (folded) {
    control.remove();
    folded.replaceWith(folded.content);
    addReplyBoxes(document);
  }
});

if (settings.asks && settings.name) {
  const main = document.querySelector('main') as HTMLElement;
  main.inert = true;
  const dialog = document.createElement('div');
  dialog.setAttribute('role', 'dialog');
  const answer = () => {
    dialog.remove();
    main.inert = false;
  };
  addEventListener('keydown', ({ key }) => key === 'Escape' && answer());
  dialog.append('Turn on notifications?', button('Not Now', answer), button('Turn On', answer));
  document.body.append(dialog);
}
