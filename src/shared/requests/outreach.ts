// The do-not-contact lists of LinkedIn and X. The one for e-mail is in `email-messages.ts`.

import type { SuppressedLinkedinProfile, SuppressedXProfile } from '../records/records.ts';
import { answers } from './request.ts';

/** `input` is a pasted text with profiles. `name` is used only when it contains exactly one. */
type Addition = { input: string; name?: string };

interface Added<Entry> {
  added: number;
  /** Valid, but already on the list. */
  skipped: number;
  /** The parts that could not be read, as typed. */
  invalid: string[];
  /** Number of open drafts to these people that were withdrawn. */
  retracted: number;
  entries: Entry[];
}

const list = <Entry>() => answers<undefined, { entries: Entry[] }, { entries: Entry[] }>();
const add = <Entry>() => answers<Addition, Added<Entry>, { invalid: string[] }>();

export const outreachRequests = {
  'get-linkedin-suppression': list<SuppressedLinkedinProfile>().as('listLinkedinSuppression'),
  'add-linkedin-suppression': add<SuppressedLinkedinProfile>().as('addLinkedinSuppression'),
  'remove-linkedin-suppression': answers<{ slug: string }, { entries: SuppressedLinkedinProfile[] }>().as(
    'removeLinkedinSuppression',
  ),
  'get-x-suppression': list<SuppressedXProfile>().as('listXSuppression'),
  'add-x-suppression': add<SuppressedXProfile>().as('addXSuppression'),
  'remove-x-suppression': answers<{ handle: string }, { entries: SuppressedXProfile[] }>().as(
    'removeXSuppression',
  ),
};
