// The script of the stand-in's pages.

import { loadMoreWhileScrolling } from '../../feed/client/more.ts';
import { addCommentBox } from './comment-box.ts';

for (const form of document.querySelectorAll<HTMLFormElement>('[data-post]')) addCommentBox(form);
loadMoreWhileScrolling();
