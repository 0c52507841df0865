// The requests that show and change the two do-not-contact lists. Who is added must not be written to
// from that moment on, so the drafts that wait for them are withdrawn as well.

import { type AgentDefaults, type Handlers, messageOf, orRefusal } from '../shared/shared.ts';
import type { Host } from '../store/store.ts';
import type { Outreach } from './outreach.ts';
import { isSuppressed, parseSuppressionInput, suppressedSlugs } from './suppression.ts';
import { isXSuppressed, normalizeXHandle, parseXSuppressionInput } from './x-suppression.ts';

type ListName = 'linkedinSuppression' | 'xSuppression';
type Entries<Name extends ListName> = NonNullable<AgentDefaults[Name]>;

type Messages = Pick<
  Outreach,
  'skipQueuedForHandle' | 'skipQueuedXDmForHandle' | 'forgetSuppressedEvaluation'
>;

export function createSuppressionRequests(host: Host, messages: Messages): Handlers {
  const { store } = host;

  const read = <Name extends ListName>(name: Name): Entries<Name> => {
    const list = store.loadDefaults()[name];
    return (Array.isArray(list) ? list : []) as Entries<Name>;
  };

  const write = <Name extends ListName>(name: Name, entries: Entries<Name>) => {
    store.saveDefaults({ ...store.loadDefaults(), [name]: entries });
    return { ok: true as const, entries };
  };

  /** The list stands whatever happens here. */
  const withdrawDrafts = (
    keys: string[],
    withdraw: (key: string) => number,
    failed?: (key: string, error: string) => void,
  ) => {
    let withdrawn = 0;
    for (const key of keys) {
      try {
        withdrawn += withdraw(key);
      } catch (error) {
        failed?.(key, messageOf(error));
      }
    }
    if (withdrawn > 0) host.emit('outreach-updated', {});
    return withdrawn;
  };

  return {
    'get-linkedin-suppression': orRefusal(() => ({ ok: true, entries: read('linkedinSuppression') }), {
      entries: [],
    }),

    'add-linkedin-suppression': orRefusal(({ input, name }) => {
      const { entries: people, invalid } = parseSuppressionInput(input);
      if (people.length === 0) return { ok: false, error: 'no valid LinkedIn profile URLs', invalid };
      const listed = read('linkedinSuppression');
      const added = people.filter(({ slug }) => !isSuppressed(slug, listed)).map(named(name, people.length));
      const answer = write('linkedinSuppression', [...listed, ...added]);
      const retracted = withdrawDrafts(
        people.map(({ slug }) => slug),
        (slug) => messages.skipQueuedForHandle(slug, 'linkedin-outreach'),
      );
      return { ...answer, added: added.length, skipped: people.length - added.length, invalid, retracted };
    }),

    /** Only the list changes: what the add has withdrawn stays withdrawn, and agents still pass the person over. */
    'remove-linkedin-suppression': orRefusal(({ slug }) => {
      const key = String(slug ?? '').toLowerCase();
      const others = read('linkedinSuppression').filter((entry) => !suppressedSlugs([entry]).includes(key));
      return write('linkedinSuppression', others);
    }),

    'get-x-suppression': orRefusal(() => ({ ok: true, entries: read('xSuppression') }), { entries: [] }),

    'add-x-suppression': orRefusal(({ input, name }) => {
      const { entries: people, invalid } = parseXSuppressionInput(input);
      if (people.length === 0) return { ok: false, error: 'no valid X handles or profile URLs', invalid };
      const listed = read('xSuppression');
      const added = people
        .filter(({ handle }) => !isXSuppressed(handle, listed))
        .map(named(name, people.length));
      const answer = write('xSuppression', [...listed, ...added]);
      const retracted = withdrawDrafts(
        people.map(({ handle }) => handle),
        messages.skipQueuedXDmForHandle,
        (handle, error) => console.warn('[x-suppression] retract failed for', handle, error),
      );
      if (added.length > 0) host.trackEvent('x_suppression_added', { count: added.length });
      if (retracted > 0) host.trackEvent('x_suppression_drafts_retracted', { count: retracted });
      return { ...answer, added: added.length, skipped: people.length - added.length, invalid, retracted };
    }),

    /** Lets X agents find the person again; everything else that is known of them stays. */
    'remove-x-suppression': orRefusal(({ handle }) => {
      const key = normalizeXHandle(handle);
      if (!key) return { ok: false, error: 'invalid handle' };
      const answer = write(
        'xSuppression',
        read('xSuppression').filter((entry) => !isXSuppressed(key, [entry])),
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

/** A name that came with the paste belongs to its one person, or to nobody. */
function named(name: string | undefined, people: number) {
  const addedAt = new Date().toISOString();
  return <Person>(person: Person) => ({
    ...person,
    name: people === 1 ? String(name ?? '').trim() : '',
    addedAt,
  });
}
