// Requests to show and change the two do-not-contact lists. People on them must not be written to from that
// moment on, so existing drafts to them are cancelled.

import { type Handlers, messageOf, orRefusal } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Outreach } from './outreach.ts';
import { isSuppressed, type LinkedinProfile, parseSuppressionInput, suppressedSlugs } from './suppression.ts';
import type { Paste } from './suppression-paste.ts';
import {
  isXSuppressed,
  normalizeXHandle,
  parseXSuppressionInput,
  suppressedXHandles,
  type XProfile,
} from './x-suppression.ts';

/** What differs between the two lists. */
interface List<Person> {
  name: 'linkedinSuppression' | 'xSuppression';
  parse(input: unknown): Paste<Person>;
  /** The message for a pasted text that contains no people. */
  nobody: string;
  /** The slugs or handles by which people are recognised. */
  keysOf(people: unknown): string[];
  /** Returns the number of cancelled drafts. Must not throw, since the list has already been changed. */
  withdrawDrafts(key: string): number;
}

type Listed<Person> = Person & { addedAt: string };

type Messages = Pick<
  Outreach,
  'skipQueuedForHandle' | 'skipQueuedXDmForHandle' | 'forgetSuppressedEvaluation'
>;

export function createSuppressionRequests(host: Host, messages: Messages): Handlers {
  const { store } = host;

  const linkedin: List<LinkedinProfile> = {
    name: 'linkedinSuppression',
    parse: parseSuppressionInput,
    nobody: 'no valid LinkedIn profile URLs',
    keysOf: suppressedSlugs,
    withdrawDrafts(slug) {
      try {
        return messages.skipQueuedForHandle(slug, 'linkedin-outreach');
      } catch {
        return 0;
      }
    },
  };

  const x: List<XProfile> = {
    name: 'xSuppression',
    parse: parseXSuppressionInput,
    nobody: 'no valid X handles or profile URLs',
    keysOf: suppressedXHandles,
    withdrawDrafts(handle) {
      try {
        return messages.skipQueuedXDmForHandle(handle);
      } catch (error) {
        console.warn('[x-suppression] retract failed for', handle, messageOf(error));
        return 0;
      }
    },
  };

  /** Throws when the file cannot be read. Otherwise the list would look empty and be overwritten. */
  const read = <Person>({ name }: List<Person>): Listed<Person>[] => {
    if (store.loadAgents().length === 0 && !store.knowsAgents())
      throw new Error('The list could not be read.');
    const entries: unknown = store.loadDefaults()[name];
    return Array.isArray(entries) ? entries : [];
  };

  const write = <Person>({ name }: List<Person>, entries: Listed<Person>[]) => {
    store.saveDefaults({ ...store.loadDefaults(), [name]: entries });
    return { ok: true as const, entries };
  };

  /** A pasted name is only stored if there is a single person. */
  const add = <Person>(list: List<Person>, input: string, name?: string) => {
    const { entries: people, invalid } = list.parse(input);
    if (people.length === 0) return { ok: false as const, error: list.nobody, invalid };
    const listed = read(list);
    const known = new Set(list.keysOf(listed));
    const keys = list.keysOf(people);
    const added = people
      .filter((_, i) => !known.has(keys[i]))
      .map((person) => ({
        ...person,
        name: people.length === 1 ? String(name ?? '').trim() : '',
        addedAt: new Date().toISOString(),
      }));
    const answer = write(list, [...listed, ...added]);
    const retracted = keys.reduce((sum, key) => sum + list.withdrawDrafts(key), 0);
    if (retracted > 0) host.emit('outreach-updated', {});
    return { ...answer, added: added.length, skipped: people.length - added.length, invalid, retracted };
  };

  return {
    'get-linkedin-suppression': orRefusal(() => ({ ok: true, entries: read(linkedin) }), { entries: [] }),
    'get-x-suppression': orRefusal(() => ({ ok: true, entries: read(x) }), { entries: [] }),

    'add-linkedin-suppression': orRefusal(({ input, name }) => add(linkedin, input, name)),

    'add-x-suppression': orRefusal(({ input, name }) => {
      const answer = add(x, input, name);
      if (answer.ok && answer.added > 0) host.trackEvent('x_suppression_added', { count: answer.added });
      if (answer.ok && answer.retracted > 0) {
        host.trackEvent('x_suppression_drafts_retracted', { count: answer.retracted });
      }
      return answer;
    }),

    /** Only changes the list: cancelled drafts stay cancelled, and agents still skip the person. */
    'remove-linkedin-suppression': orRefusal(({ slug }) =>
      write(
        linkedin,
        read(linkedin).filter((entry) => !isSuppressed(slug, [entry])),
      ),
    ),

    /** X agents can find the person again. Everything else that is known about them is kept. */
    'remove-x-suppression': orRefusal(({ handle }) => {
      const key = normalizeXHandle(handle);
      if (!key) return { ok: false, error: 'invalid handle' };
      const answer = write(
        x,
        read(x).filter((entry) => !isXSuppressed(key, [entry])),
      );
      try {
        const agents = store.loadAgents().filter(({ platform }) => platform === 'twitter-dm');
        messages.forgetSuppressedEvaluation(
          key,
          agents.map(({ id }) => id),
        );
      } catch (error) {
        console.warn('[x-suppression] forget failed for', key, messageOf(error));
      }
      return answer;
    }),
  };
}
