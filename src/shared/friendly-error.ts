// What the user reads when a draft could not be written, a text did not go out, or a run ended too early.

const TAB_CLOSED = /detached frame|frame was detached|target closed|session closed|connection closed/i;

/** Plain sentences for the browser's technical errors. */
const TROUBLES: [RegExp, string][] = [
  [
    /net::ERR_(INTERNET_DISCONNECTED|NAME_NOT_RESOLVED|NETWORK_\w+|ADDRESS_UNREACHABLE)/,
    'There was no connection to the internet.',
  ],
  [/net::ERR_\w+/, 'The site could not be reached.'],
  [/timed out\. Increase the 'protocolTimeout'/, 'The page stopped responding.'],
  [/^(Navigation|Waiting)\b.* (timeout|exceeded)|^TimeoutError/, 'The page did not load in time.'],
];

const orPlain = (message: string, closed: string): string =>
  TAB_CLOSED.test(message) ? closed : (TROUBLES.find(([sign]) => sign.test(message))?.[1] ?? message);

export function friendlyBacklogError(message: unknown): string {
  return orPlain(
    String(message ?? ''),
    'The browser tab was closed before generation finished. Click Generate to try again.',
  );
}

/** Why a text did not go out. */
export const friendlySendError = (message: string): string =>
  orPlain(message, 'The browser lost its page before the text went out');

/** What the user reads after they have stopped a text on its way out. */
export const SENDING_STOPPED = 'Sending was stopped.';

/** Why a run ended early. A run loses its page when the computer sleeps, and when the run hangs. */
export const friendlyRunError = (message: string): string =>
  orPlain(message, 'The run was cut off from its browser page. The agent starts afresh at its next run.');

/** Why something failed that the user waits for: an agent on trial, somebody's page, a conversation. */
export const friendlyPageError = (message: string): string =>
  orPlain(message, 'The browser lost its page. Try again.');

const WITHIN: [RegExp, string][] = [
  [
    /Attempted to use detached Frame '\w*'|Protocol error(?: \([\w.]+\))?: (?:Target|Session|Connection) closed/gi,
    'the browser lost its page',
  ],
  [
    /net::ERR_(?:INTERNET_DISCONNECTED|NETWORK_\w+)(?: at https?:\S*[^\s.,:;)])?/g,
    'there is no connection to the internet',
  ],
  [/net::ERR_\w+(?: at https?:\S*[^\s.,:;)])?/g, 'the site could not be reached'],
  [/[\w.]+ timed out\. Increase the 'protocolTimeout' setting[^.]*\.?/g, 'the page stopped responding.'],
  [/Navigation timeout of \d+ ms exceeded/g, 'the page did not load in time'],
];

/** An agent's log line, with plain words in place of the browser's errors. */
export const withoutBrowserWords = (line: string): string =>
  WITHIN.reduce(
    (left, [sign, words]) => left.replace(sign, (...[, at]) => (at === 0 ? words.replace(/^t/, 'T') : words)),
    line,
  );
