// What can be known of an address that was written to, and what follows from each. The database and the pages read
// it here.

export interface ProtectionFacts {
  /** Which e-mails it keeps back: only those that go on from an earlier one, or first ones as well. */
  stops: 'follow-ups' | 'everything';
  /** It keeps back one campaign, until the user has looked. Everything else holds in all campaigns, for good. */
  isHold?: true;
  /** The address stands on the suppression list for it. */
  isListed?: true;
  /** It says nothing about the person, who may have another address by now. */
  ofAddressAlone?: true;
  /** How far up people stand in their campaign for it. */
  rank: 0 | 1 | 2;
  label: string;
  tone: 'good' | 'waiting';
}

export const REPLY_PROTECTIONS = {
  held: { stops: 'everything', isHold: true, rank: 2, label: 'Follow-ups paused', tone: 'waiting' },
  replied: { stops: 'follow-ups', rank: 1, label: 'Replied', tone: 'good' },
  unsubscribed: { stops: 'everything', isListed: true, rank: 0, label: 'Unsubscribed', tone: 'waiting' },
  bounced: {
    stops: 'everything',
    isListed: true,
    ofAddressAlone: true,
    rank: 0,
    label: 'Bounced',
    tone: 'waiting',
  },
  complained: { stops: 'everything', isListed: true, rank: 0, label: 'Suppressed', tone: 'waiting' },
  manual: { stops: 'everything', isListed: true, rank: 0, label: 'Suppressed', tone: 'waiting' },
} as const satisfies Record<string, ProtectionFacts>;

export type ProtectionKind = keyof typeof REPLY_PROTECTIONS;

type KindsWith<Fact extends keyof ProtectionFacts> = {
  [Kind in ProtectionKind]: (typeof REPLY_PROTECTIONS)[Kind] extends Record<Fact, true> ? Kind : never;
}[ProtectionKind];

/** What the suppression list can give as a reason. */
export type SuppressionReason = KindsWith<'isListed'>;

export const protectionFacts = (kind: ProtectionKind): ProtectionFacts => REPLY_PROTECTIONS[kind];

/** Whether it keeps an e-mail of this step from leaving; 0 is the first one. */
export const stopsStep = (kind: ProtectionKind, step: number): boolean =>
  protectionFacts(kind).stops === 'everything' || step > 0;

export const isHold = (kind: ProtectionKind): kind is KindsWith<'isHold'> =>
  protectionFacts(kind).isHold === true;

export const isListed = (kind: ProtectionKind): kind is SuppressionReason =>
  protectionFacts(kind).isListed === true;

export const protectionsThat = (have: (facts: ProtectionFacts) => boolean): ProtectionKind[] =>
  (Object.keys(REPLY_PROTECTIONS) as ProtectionKind[]).filter((kind) => have(protectionFacts(kind)));
