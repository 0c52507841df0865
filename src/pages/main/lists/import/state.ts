// The user's choices so far for a new list. Pure functions.

import {
  type AnswerOf,
  type ColumnMapping,
  DEFAULT_SEQUENCE,
  type ListType,
  SEND_WINDOW,
} from '../../../../shared/shared.ts';

/** A file after the main process has read it. */
export type ParsedFile = Extract<AnswerOf<'email-csv-parse'>, { ok: true }>;
export type Problems = Extract<AnswerOf<'email-csv-validate'>, { ok: true }>;
type ContextDoc = Extract<AnswerOf<'email-context-parse'>, { ok: true }>['files'][number];

export const TARGET_FIELDS = [
  ['company', 'Company name'],
  ['website', 'Website / domain'],
  ['contactName', 'Contact full name'],
  ['firstName', 'First name'],
  ['lastName', 'Last name'],
  ['email', 'Email'],
  ['title', 'Job title'],
  ['linkedinUrl', 'LinkedIn URL'],
  ['signals', 'Personalization signal (funding, notes…)'],
  ['location', 'Location (for the send time)'],
  ['externalRef', 'Tarvo row ID'],
  ['noEmails', 'Who wants no emails'],
  ['wantsEmails', 'Who wants emails'],
  ['', '— ignore —'],
] as const;
export type Target = (typeof TARGET_FIELDS)[number][0];

export interface ImportForm {
  name: string;
  goal: string;
  brief: string;
  personalize: boolean;
  /** The number of e-mails to each person, 1 to 3. */
  count: string;
  secondWait: string;
  thirdWait: string;
  emailAccountId: string;
  recipientTimezone: boolean;
  sendWindowStart: string;
  sendWindowEnd: string;
}

export interface ListImport {
  step: 'file' | 'map' | 'confirm';
  parsed?: ParsedFile;
  /** The content of each column. */
  targets: Target[];
  listType: ListType;
  problems?: Problems;
  contextDocs: ContextDoc[];
  values: ImportForm;
  error: string;
  /** The next step needs the result of a running request. */
  isBusy: boolean;
}

/** The hours that were chosen last. */
const sendWindow = { ...SEND_WINDOW };

export function keepSendWindow({ sendWindowStart, sendWindowEnd }: ImportForm): void {
  Object.assign(sendWindow, { sendWindowStart, sendWindowEnd });
}

export const newImport = (): ListImport => ({
  step: 'file',
  targets: [],
  listType: 'contact',
  contextDocs: [],
  values: {
    name: '',
    goal: '',
    brief: '',
    personalize: true,
    count: '3',
    secondWait: String(DEFAULT_SEQUENCE[1].waitDays),
    thirdWait: String(DEFAULT_SEQUENCE[2].waitDays),
    emailAccountId: '',
    recipientTimezone: true,
    ...sendWindow,
  },
  error: '',
  isBusy: false,
});

/** The assumed content of each column, until the user changes it. */
export function suggestedTargets({ headers, suggestedMapping }: ParsedFile): Target[] {
  const single = TARGET_FIELDS.map(([field]) => field).filter(
    (field) => field && field !== 'signals' && field !== 'noEmails' && field !== 'wantsEmails',
  );
  return headers.map((_, column) => {
    const { signals, moreEmails, morePlaces, noEmails } = suggestedMapping;
    if (noEmails?.includes(column)) return 'noEmails';
    if (moreEmails?.includes(column)) return 'email';
    if (morePlaces?.includes(column)) return 'location';
    const field = single.find((field) => suggestedMapping[field as keyof ColumnMapping] === column);
    return field ?? (signals.includes(column) ? 'signals' : '');
  });
}

/** If several columns are selected for a field, only the first is used, except for addresses and places. */
export function readMapping(targets: readonly Target[]): ColumnMapping {
  const all = (field: Target) => [...targets.keys()].filter((column) => targets[column] === field);
  const first = (field: Target) => {
    const column = targets.indexOf(field);
    return column < 0 ? null : column;
  };
  return {
    company: first('company'),
    website: first('website'),
    contactName: first('contactName'),
    firstName: first('firstName'),
    lastName: first('lastName'),
    email: first('email'),
    title: first('title'),
    linkedinUrl: first('linkedinUrl'),
    externalRef: first('externalRef'),
    location: first('location'),
    moreEmails: all('email').slice(1),
    morePlaces: all('location').slice(1),
    signals: all('signals'),
    noEmails: all('noEmails'),
    wantsEmails: all('wantsEmails'),
  };
}

/** Which columns are missing for this type of list; empty when none are. */
export function missingColumns({ listType, targets }: Pick<ListImport, 'listType' | 'targets'>): string {
  const has = (field: Target) => targets.includes(field);
  if (listType === 'company') {
    return has('company') || has('website') || has('email')
      ? ''
      : 'A company list needs a company name, website or email column.';
  }
  return has('contactName') || (has('firstName') && has('lastName')) || has('email')
    ? ''
    : 'A contact list needs a name column (full name, or first + last) or an email column.';
}

const EITHER = new Intl.ListFormat('en', { type: 'disjunction' });

/**
 * Asks about columns that neither the application nor its model understands: people who want no e-mails may be marked
 * there. Empty when there are none, or when the user has chosen what they hold.
 */
export function unclearText({ parsed, targets }: Pick<ListImport, 'parsed' | 'targets'>): string {
  const columns = (parsed?.unclear ?? []).filter((column) => !targets[column]);
  const names = columns.map((column) => `“${parsed?.headers[column] || `Column ${column + 1}`}”`);
  return names.length > 0
    ? `Does the column ${EITHER.format(names)} mark people who must get no emails? Your AI model could not tell. If it does, go back and choose “Who wants no emails” beside it.`
    : '';
}

/** The people who want no e-mails according to the file, and which columns say so. */
export const leftOutText = ({ refused, refusedIn }: Problems): string =>
  refused > 0 ? `${refused} left out: ${refusedIn.join(', ')}` : '';

/** Empty when all rows are fine. */
export function attentionText(problems: Problems): string {
  const counts: [number, string][] = [
    [problems.missingDomain, 'missing a website'],
    [problems.missingName, 'missing a name'],
    [problems.invalidEmail, 'with an invalid email'],
    [problems.duplicatesInFile, 'duplicates'],
    [problems.suppressed, 'on your suppression list'],
    [problems.alreadyEmailed, 'already emailed before'],
  ];
  const found = counts.filter(([count]) => count > 0).map(([count, what]) => `${count} ${what}`);
  return found.length > 0 ? `Needs attention: ${found.join(' · ')}.` : '';
}
