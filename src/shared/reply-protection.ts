// What can be known of an address that was written to, as "bounced", and what follows for further e-mails.

export interface ProtectionFacts {
  /** Which e-mails are kept back: only follow-ups, or first e-mails as well. */
  stops: 'follow-ups' | 'everything';
  /** Keeps back one campaign, until the user has looked. All others hold in every campaign, for good. */
  isHold?: true;
  /** Puts the address on the suppression list. */
  isListed?: true;
  /** Concerns the address and not the person, who may have another one by now. */
  ofAddressAlone?: true;
  /** How far up such people are listed in their campaign. */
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

/** The reasons that the suppression list can give. */
export type SuppressionReason = KindsWith<'isListed'>;

export const protectionFacts = (kind: ProtectionKind): ProtectionFacts => REPLY_PROTECTIONS[kind];

/** Whether this keeps back the e-mail of a step; 0 is the first e-mail. */
export const stopsStep = (kind: ProtectionKind, step: number): boolean =>
  protectionFacts(kind).stops === 'everything' || step > 0;

export const isHold = (kind: ProtectionKind): kind is KindsWith<'isHold'> =>
  protectionFacts(kind).isHold === true;

export const isListed = (kind: ProtectionKind): kind is SuppressionReason =>
  protectionFacts(kind).isListed === true;

export const protectionsThat = (have: (facts: ProtectionFacts) => boolean): ProtectionKind[] =>
  (Object.keys(REPLY_PROTECTIONS) as ProtectionKind[]).filter((kind) => have(protectionFacts(kind)));
