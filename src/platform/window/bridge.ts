// Transmits requests and events between the window's page and the main process. Only accepts requests from
// the top frame, and only while it shows one of our own files.

import type { CDPSession } from 'puppeteer-core';
import { pageScript } from './page-script.ts';

export interface BridgeOptions {
  /** The name of the object that the pages call. */
  globalName: string;
  /** Maps methods of the page to channels. */
  methods: Record<string, string>;
  /** Maps subscription methods of the page to events. */
  subscriptions: Record<string, string>;
  /** Answers a request. If it throws, the page gets an error that only contains the message. */
  handle(channel: string, payload: unknown): unknown;
}

export interface Bridge {
  send(event: string, payload: unknown): void;
}

export interface PageListeners {
  onResized(): void;
  /** The page was left, and all its requests were received. */
  onPageLeft(): void;
}

/** The session must exist as long as the window. If it ended, the next page would not get the object. */
export async function connectBridge(
  client: CDPSession,
  options: BridgeOptions,
  isOwnPage: (url: string) => boolean,
  { onResized, onPageLeft }: PageListeners,
): Promise<Bridge> {
  const binding = `__${options.globalName}Post`;
  const receiver = `__${options.globalName}Receive`;
  const channels = new Map(Object.entries(options.methods));
  const mainFrame = (await client.send('Page.getFrameTree')).frameTree.frame.id;
  let url = '';
  let page: { id: number; uniqueId: string } | null = null;

  const tell = (context: { uniqueId: string }, message: string) => {
    // Evaluating a text is twice as fast as a call with an argument.
    const expression = `${receiver}(${JSON.stringify(message)})`;
    client.send('Runtime.evaluate', { uniqueContextId: context.uniqueId, expression }).catch(() => {}); // the page has gone
  };

  const answer = async (channel: string | undefined, id: number, payload: unknown): Promise<string> => {
    try {
      if (channel === undefined) throw new Error('Unknown method.');
      return JSON.stringify({ id, value: await options.handle(channel, payload) });
    } catch (error) {
      return JSON.stringify({ id, error: error instanceof Error ? error.message : String(error) });
    }
  };

  client.on('Page.frameNavigated', ({ frame }) => {
    if (frame.id === mainFrame) url = frame.url;
  });
  client.on('Runtime.executionContextCreated', ({ context }) => {
    const { frameId, isDefault } = context.auxData ?? {};
    if (frameId !== mainFrame || !isDefault) return;
    // When the user returns to a page in the history, its context is reported before its address.
    page = context.origin === 'file://' ? context : null;
  });
  client.on('Runtime.executionContextsCleared', () => {
    page = null;
    onPageLeft();
  });
  client.on('Runtime.bindingCalled', async (call) => {
    const caller = page;
    if (call.name !== binding || call.executionContextId !== caller?.id || !isOwnPage(url)) return;
    const message = JSON.parse(call.payload);
    if (message === 'resized') onResized();
    else tell(caller, await answer(channels.get(message.method), message.id, message.payload));
  });

  await Promise.all([
    client.send('Page.enable'),
    client.send('Runtime.enable'),
    client.send('Runtime.addBinding', { name: binding }),
    client.send('Page.addScriptToEvaluateOnNewDocument', {
      source: pageScript({
        name: options.globalName,
        binding,
        receiver,
        methods: [...channels.keys()],
        subscriptions: options.subscriptions,
      }),
    }),
  ]);

  return {
    send(event, payload) {
      if (page && isOwnPage(url)) tell(page, JSON.stringify({ event, payload }));
    },
  };
}
