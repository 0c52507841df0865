// Limits for all LinkedIn agents of an account together. This application sets them, far below the point at
// which LinkedIn becomes suspicious.

export const LINKEDIN_LIMITS = {
  /** Pages loaded within three hours. */
  pagesPerWindow: 20,
  pagesPerDay: 50,
  invitationsPerDay: 12,
  invitationsPerWeek: 60,
  /** First messages and invitations together. */
  totalOutreachPerDay: 25,
  totalOutreachPerWeek: 100,
  connectionRequestsPerSession: 5,
  /** Compared with everything that was sent in a batch, including invitations. */
  messagesPerSession: 8,
  sendsPerSession: 8,
  // One entry for each stage of the warm-up. First messages are checked before invitations, and the day
  // before the week. A limit that is checked early must not be lower, or the user is given the wrong reason.
  rampInvitations: [8],
  rampInvitationsWeekly: [48],
  rampTotal: [15],
  rampTotalWeekly: [90],
};
