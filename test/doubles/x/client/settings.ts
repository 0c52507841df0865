/** What the site says about the visitor, and what goes wrong today. */
export const settings: {
  name?: string;
  loses?: 'click' | 'answer';
  takesAtOnce?: number;
  deafReply?: boolean;
} = JSON.parse(document.body.dataset.settings ?? '{}');
