// A virtual screen with a window manager, mouse and keyboard. Real input like this takes the same way as that
// of a person, while the DevTools protocol would skip part of it.

import { type ChildProcess, spawn } from 'node:child_process';
import { once } from 'node:events';
import { connect, type Socket } from 'node:net';

export interface Desktop {
  /** Value of the environment variable DISPLAY, for programs that should appear here. */
  display: string;
  /** Presses keys together, by their X names: `press('Control_L', 't')`. */
  press(...keys: string[]): Promise<void>;
  /** Holds a key down during an action. */
  hold(key: string, action: () => Promise<void>): Promise<void>;
  /** Clicks at a position on the screen. Button 2 is the middle one, 3 the right one, 8 "back". */
  click(x: number, y: number, button?: number): Promise<void>;
  close(): Promise<void>;
}

export async function startDesktop(width = 1600, height = 1000): Promise<Desktop> {
  const screen = ['-screen', '0', `${width}x${height}x24`, '-nolisten', 'tcp', '-ac'];
  const server = spawn('Xvfb', ['-displayfd', '3', ...screen], {
    stdio: ['ignore', 'ignore', 'ignore', 'pipe'],
  });
  const [number] = await once(server.stdio[3] as Socket, 'data');
  const display = `:${String(number).trim()}`;
  const manager = spawn('openbox', ['--sm-disable'], {
    stdio: 'ignore',
    env: { ...process.env, DISPLAY: display },
  });
  const hand = await takeInput(display);
  await hand.managed();
  return {
    display,
    async press(...keys) {
      const codes = keys.map(hand.keycode);
      for (const code of codes) hand.fake(KEY_PRESS, code);
      for (const code of codes.reverse()) hand.fake(KEY_RELEASE, code);
      await hand.done();
    },
    async hold(key, action) {
      hand.fake(KEY_PRESS, hand.keycode(key));
      await action();
      hand.fake(KEY_RELEASE, hand.keycode(key));
      await hand.done();
    },
    async click(x, y, button = 1) {
      hand.fake(MOTION, 0, x, y);
      hand.fake(BUTTON_PRESS, button);
      hand.fake(BUTTON_RELEASE, button);
      await hand.done();
    },
    async close() {
      hand.close();
      await end(manager);
      await end(server);
    },
  };
}

const [KEY_PRESS, KEY_RELEASE, BUTTON_PRESS, BUTTON_RELEASE, MOTION] = [2, 3, 4, 5, 6];

const KEYSYMS: Record<string, number> = {
  Escape: 0xff1b,
  Home: 0xff50,
  Left: 0xff51,
  Right: 0xff53,
  Return: 0xff0d,
  Shift_L: 0xffe1,
  Control_L: 0xffe3,
  Alt_L: 0xffe9,
};

/** Implements just enough of the X protocol to send input: one request at a time, each with its reply. */
async function takeInput(display: string) {
  const socket = connect(`/tmp/.X11-unix/X${display.slice(1)}`);
  let received = Buffer.alloc(0);
  let wake = () => {};
  socket.on('data', (data: Buffer) => {
    received = Buffer.concat([received, data]);
    wake();
  });
  const read = async (length: number) => {
    while (received.length < length) await new Promise<void>((resolve) => (wake = resolve));
    const part = received.subarray(0, length);
    received = received.subarray(length);
    return part;
  };
  const ask = async (opcode: number, data: number, body: Buffer) => {
    socket.write(request(opcode, data, body));
    let head = await read(32);
    while (head[0] > 1) head = await read(32); // events
    if (head[0] === 0) throw new Error(`The X server refused a request with error ${head[1]}.`);
    return Buffer.concat([head, await read(head.readUInt32LE(4) * 4)]);
  };
  const atom = async (name: string) =>
    (await ask(16, 0, Buffer.concat([uint16(name.length, 0), padded(name)]))).readUInt32LE(8);

  socket.write(Buffer.from([0x6c, 0, 11, 0, 0, 0, 0, 0, 0, 0, 0, 0]));
  const setup = await read((await read(8)).readUInt16LE(6) * 4);
  const [first, last] = [setup[26], setup[27]];
  const formats = 32 + Math.ceil(setup.readUInt16LE(16) / 4) * 4;
  const root = setup.readUInt32LE(formats + setup[21] * 8);
  const xtest = (await ask(98, 0, Buffer.concat([uint16(5, 0), padded('XTEST')])))[9];
  const mapping = await ask(101, 0, Buffer.from([first, last - first + 1, 0, 0]));

  const ownProperty = async (name: string) => {
    const body = Buffer.alloc(20);
    body.writeUInt32LE(root, 0);
    body.writeUInt32LE(await atom(name), 4);
    body.writeUInt32LE(1, 16);
    return (await ask(20, 0, body)).readUInt32LE(16) > 0;
  };
  return {
    keycode(name: string): number {
      const symbol =
        KEYSYMS[name] ?? (/^F\d/.test(name) ? 0xffbd + Number(name.slice(1)) : name.charCodeAt(0));
      for (let code = first; code <= last; code++) {
        if (mapping.readUInt32LE(32 + (code - first) * mapping[1] * 4) === symbol) return code;
      }
      throw new Error(`The keyboard has no key "${name}".`);
    },
    fake(type: number, detail: number, x = 0, y = 0) {
      const body = Buffer.alloc(32);
      body[0] = type;
      body[1] = detail;
      body.writeUInt32LE(root, 8);
      body.writeInt16LE(x, 20);
      body.writeInt16LE(y, 22);
      socket.write(request(xtest, 2, body));
    },
    /** Resolves when the server has processed everything that was sent before. */
    async done() {
      await ask(43, 0, Buffer.alloc(0));
    },
    /** Resolves when a window manager is running. */
    async managed() {
      while (!(await ownProperty('_NET_SUPPORTING_WM_CHECK'))) {
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
    },
    close: () => socket.destroy(),
  };
}

function request(opcode: number, data: number, body: Buffer): Buffer {
  const head = Buffer.from([opcode, data, 0, 0]);
  head.writeUInt16LE(1 + body.length / 4, 2);
  return Buffer.concat([head, body]);
}

function uint16(...values: number[]): Buffer {
  return Buffer.from(new Uint16Array(values).buffer);
}

function padded(text: string): Buffer {
  return Buffer.concat([Buffer.from(text), Buffer.alloc((4 - (text.length % 4)) % 4)]);
}

async function end(child: ChildProcess): Promise<void> {
  if (child.exitCode !== null || child.signalCode !== null) return;
  child.kill();
  await once(child, 'exit');
}
