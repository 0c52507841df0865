// Reads the machine-readable part of a bounce, which has one block of lines for each recipient.

import { type DeliveryReport, norm } from './message.ts';

export const NO_SUCH_MAILBOX = 'Mailbox rejected as an invalid recipient.';

/** Whether a mail server's status says that an address does not exist. */
export const isNoSuchMailbox = (status = ''): boolean => /^5\.1\.(?:1|2|3|6|10)$/.test(status);

export function parseDeliveryStatus(text: string): DeliveryReport[] {
  const unfolded = unfold(text);
  const originalMessageId = field(unfolded, 'original-message-id');
  return unfolded.split(/\n\s*\n/).flatMap((block) => {
    const recipient = /^(?:final|original)-recipient:[^;\n\u2028\u2029]*;(.*)$/im.exec(block)?.[1];
    if (!recipient?.trim()) return [];
    return {
      recipient: norm(recipient).replace(/^<|>$/g, ''),
      status: field(block, 'status')?.split(/\s/)[0],
      action: norm(field(block, 'action')),
      originalMessageId,
    };
  });
}

/** The Message-ID in the header of the returned mail. */
export const returnedMessageId = (header: string) => field(unfold(header), 'message-id');

/** Joins header lines that were broken because of their length. */
const unfold = (text: string) => text.replaceAll('\r', '').replace(/\n[ \t]+(?=\S)/g, ' ');

/** Undefined when the line is missing or empty. */
function field(text: string, name: string): string | undefined {
  return new RegExp(`^${name}:(.*)$`, 'im').exec(text)?.[1].trim() || undefined;
}
