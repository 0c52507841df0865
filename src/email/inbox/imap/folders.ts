// Decides which folders of a mailbox can hold an answer. Includes spam, where replies and bounces often end
// up, and the trash: a user may read "no, thank you" on the phone and delete it while this computer is off.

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
