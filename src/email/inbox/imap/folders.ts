// Which folders of a mailbox can hold an answer. Spam is among them, since replies and bounces land there
// too, and so is the trash: a user may read "no, thank you" on the phone and throw it away while this
// computer sleeps.

export interface ListedFolder {
  path: string;
  flags: Set<string>;
  specialUse?: string;
}

const NOT_RECEIVING = ['\\Sent', '\\Drafts'];
const NAMES = /(?:^|[/ .])(?:sent(?: items| mail)?|drafts?)(?:$|\/)/i;

export function allowedFolder({ path, flags, specialUse = '' }: ListedFolder): boolean {
  return !flags.has('\\Noselect') && !NOT_RECEIVING.includes(specialUse) && !NAMES.test(path);
}
