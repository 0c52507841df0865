// Private conversations between two people, for stand-ins of sites on which people can send messages.

export interface Letter {
  id: number;
  from: string;
  to: string;
  /** Empty for a picture. */
  text: string;
}

/**
 * What goes wrong in conversations: the key that sends has no effect; the message arrives, but the page gets
 * no answer or never shows the message; the site opens the conversation with somebody else; on Reddit,
 * messages are in elements without a name.
 */
export type ChatTrouble = 'key' | 'answer' | 'message' | 'person' | 'unnamed';

export interface Letters {
  all: Letter[];
  write(from: string, to: string, text: string): Letter;
  /** Oldest first. */
  between(one: string, other: string): Letter[];
  /** The messages that somebody received from others. */
  to(person: string): string[];
}

export function createLetters(): Letters {
  const all: Letter[] = [];
  const is = (one: string, other: string) => one.toLowerCase() === other.toLowerCase();
  return {
    all,
    write(from, to, text) {
      const letter = { id: all.length + 1, from, to, text };
      all.push(letter);
      return letter;
    },
    between: (one, other) =>
      all.filter(({ from, to }) => (is(from, one) && is(to, other)) || (is(from, other) && is(to, one))),
    to: (person) => all.filter(({ to }) => is(to, person)).map(({ text }) => text),
  };
}
