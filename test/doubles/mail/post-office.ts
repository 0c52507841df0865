// Receives the e-mails that the mail server has accepted. Here a test can refuse an e-mail, or do something
// between its arrival and the confirmation to the sender.

import { once } from 'node:events';
import { type AddressInfo, createServer, type Socket } from 'node:net';
import { createInterface } from 'node:readline';

export interface PostOffice {
  port: number;
  /** An answer such as "554 5.7.1 Spam", which refuses the e-mail. */
  refusal?: (message: string, to: string[]) => string | undefined;
  /** The same, but before the text is sent. Called with "MAIL FROM:…" and each "RCPT TO:…". */
  envelopeRefusal?: (command: string) => string | undefined;
  /** Called when the e-mail is in the mailbox, but the sender does not know it yet. */
  afterDelivery?: (message: string, to: string[]) => unknown;
  close(): Promise<void>;
}

export async function openPostOffice(
  deliver: (address: string, message: string) => void,
): Promise<PostOffice> {
  const sockets = new Set<Socket>();
  const server = createServer((socket) => {
    sockets.add(socket.on('close', () => sockets.delete(socket)).on('error', () => {}));
    serve(socket).catch(() => socket.destroy());
  }).listen(0, '127.0.0.1');
  await once(server, 'listening');
  const office: PostOffice = {
    port: (server.address() as AddressInfo).port,
    async close() {
      for (const socket of sockets) socket.destroy();
      await new Promise((done) => server.close(done));
    },
  };

  async function serve(socket: Socket): Promise<void> {
    const answer = (line: string) => socket.write(`${line}\r\n`);
    let to: string[] = [];
    let message: string[] | undefined;
    answer('220 ready');
    for await (const line of createInterface({ input: socket.setEncoding('utf8'), crlfDelay: Infinity })) {
      if (message && line !== '.') message.push(line.replace(/^\./, ''));
      else if (message) {
        const text = message.join('\r\n');
        message = undefined;
        const refusal = office.refusal?.(text, to);
        if (!refusal) {
          for (const address of to) deliver(address, text);
          await office.afterDelivery?.(text, to);
        }
        to = [];
        answer(refusal ?? '250 2.0.0 Taken');
      } else if (/^EHLO/i.test(line)) answer('250-post-office\r\n250-ENHANCEDSTATUSCODES\r\n250 8BITMIME');
      else if (/^DATA/i.test(line)) {
        message = [];
        answer('354 Go on');
      } else if (/^QUIT/i.test(line)) {
        answer('221 Bye');
        socket.end();
      } else {
        const refusal = office.envelopeRefusal?.(line);
        const [, address] = /^RCPT TO:<(.*?)>/i.exec(line) ?? [];
        if (address && !refusal) to.push(address);
        answer(refusal ?? '250 2.0.0 Ok');
      }
    }
  }

  return office;
}
