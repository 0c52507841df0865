/** What the site says about the visitor, and what goes wrong today. */
export const settings: {
  name?: string;
  loses?: 'click' | 'answer';
  takesAtOnce?: number;
  deafReply?: boolean;
  chat?: 'key' | 'answer' | 'message' | 'person';
} = JSON.parse(document.body.dataset.settings ?? '{}');
