/*
 * Checks that warnings gather in one list, which is sent to the pages as an event, can be fetched
 * through a handler, and shrinks when an entry is dismissed by its id.
 */
import { expect, test } from 'vitest';
import { createWarnings } from '../../src/shell/warnings.ts';
import { testHost } from './host.ts';

test('a warning is shown on every page until it is dismissed, and only once if it is repeated', async () => {
  const { host, events } = testHost();
  const { warn, handlers } = createWarnings(host);
  for (const text of ['No keychain.', 'A damaged file.', 'No keychain.']) warn(text);
  const unread = () => handlers['get-warnings']?.(undefined, { via: 'app' });
  // Three calls leave two entries, because the repeated text doesn't get another.
  expect(unread()).toMatchObject([{ text: 'A damaged file.' }, { text: 'No keychain.' }]);
  expect(events.at(-1)).toEqual(['warnings', unread()]);
  const [{ id }] = (await unread()) ?? [];
  expect(handlers['dismiss-warning']?.(id, { via: 'app' })).toEqual({ ok: true });
  expect(unread()).toMatchObject([{ text: 'No keychain.' }]);
});
