// Which folders of a mailbox can hold an answer. Spam is among them: replies and bounces land there too.

export interface ListedFolder {
  path: string;
  flags: Set<string>;
  specialUse?: string;
}

const NOT_RECEIVING = ['\\Sent', '\\Drafts', '\\Trash'];
const NAMES = /(?:^|[/ .])(?:sent(?: items| mail)?|drafts?|trash|deleted items)(?:$|\/)/i;

export function allowedFolder({ path, flags, specialUse = '' }: ListedFolder): boolean {
  return !flags.has('\\Noselect') && !NOT_RECEIVING.includes(specialUse) && !NAMES.test(path);
}
