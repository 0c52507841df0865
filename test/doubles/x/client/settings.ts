/** What the site says to the user, and what goes wrong. */
export const settings: {
  name?: string;
  loses?: 'click' | 'answer';
  takesAtOnce?: number;
  deafReply?: boolean;
  chat?: 'key' | 'answer' | 'message' | 'person';
} = JSON.parse(document.body.dataset.settings ?? '{}');
