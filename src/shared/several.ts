/** "1 draft", "3 drafts". */
export const several = (count: number, noun: string): string => `${count} ${noun}${count === 1 ? '' : 's'}`;

/** The text with a full stop at its end, unless it ends a sentence already. */
export const asSentence = (text: string): string => text.replace(/[^.!?]$/, '$&.');
