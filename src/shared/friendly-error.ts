// Messages for the user when a draft could not be written, a text could not be sent, or a run ended early.

const TAB_CLOSED = /detached frame|frame was detached|target closed|session closed|connection closed/i;

/** Plain sentences for technical errors of the browser. */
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

/** Why a text could not be sent. */
export const friendlySendError = (message: string): string =>
  orPlain(message, 'The browser lost its page before the text went out');

/** Shown after the user has stopped a text that was being sent. */
export const SENDING_STOPPED = 'Sending was stopped.';

/**
 * Why a run ended early. A run also loses its page when the computer sleeps, or when the run is stopped
 * because it hangs.
 */
export const friendlyRunError = (message: string): string =>
  orPlain(message, 'The run was cut off from its browser page. The agent starts afresh at its next run.');

/** Why something failed that the user is waiting for: a trial of an agent, a profile, a conversation. */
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

/** An agent's log line, with the browser's errors replaced by plain words. */
export const withoutBrowserWords = (line: string): string =>
  WITHIN.reduce(
    (left, [sign, words]) => left.replace(sign, (...[, at]) => (at === 0 ? words.replace(/^t/, 'T') : words)),
    line,
  );
