// The states that stop further e-mails to an address, such as "bounced", and what each of them means.

export interface ProtectionFacts {
  /** Which e-mails are stopped: only follow-ups, or first e-mails as well. */
  stops: 'follow-ups' | 'everything';
  /**
   * Stops only the one campaign, and only until the user has decided. All other states apply to every
   * campaign, permanently.
   */
  isHold?: true;
  /** The address is added to the suppression list. */
  isListed?: true;
  /** Applies to the address and not to the person, who may have a new address. */
  ofAddressAlone?: true;
  /** Position of such people in the list of a campaign: the highest rank comes first. */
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

/** The reasons that can appear in the suppression list. */
export type SuppressionReason = KindsWith<'isListed'>;

export const protectionFacts = (kind: ProtectionKind): ProtectionFacts => REPLY_PROTECTIONS[kind];

/** Whether this state stops the e-mail of a step. Step 0 is the first e-mail. */
export const stopsStep = (kind: ProtectionKind, step: number): boolean =>
  protectionFacts(kind).stops === 'everything' || step > 0;

export const isHold = (kind: ProtectionKind): kind is KindsWith<'isHold'> =>
  protectionFacts(kind).isHold === true;

export const isListed = (kind: ProtectionKind): kind is SuppressionReason =>
  protectionFacts(kind).isListed === true;

export const protectionsThat = (have: (facts: ProtectionFacts) => boolean): ProtectionKind[] =>
  (Object.keys(REPLY_PROTECTIONS) as ProtectionKind[]).filter((kind) => have(protectionFacts(kind)));
