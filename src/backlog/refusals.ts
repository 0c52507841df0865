// Messages to the user about why something is not done.

export const refused = (error: string) => ({ ok: false as const, error });

export const AGENT_NOT_FOUND = refused('Agent not found');
/** For a draft that no longer exists. */
export const NOT_PENDING = refused('Pending item not found');
/** For a planned text that no longer exists. */
export const NOT_FOUND = refused('Item not found');
export const ALREADY_POSTING = refused('This item is already posting.');
export const EMPTY = refused('Draft is empty. Regenerate it or reject it.');
