// What all LinkedIn agents of an account may do together: ceilings of this application, far below where the
// site begins to ask questions.

export const LINKEDIN_LIMITS = {
  /** Pages loaded in three hours. */
  pagesPerWindow: 20,
  pagesPerDay: 50,
  invitationsPerDay: 12,
  invitationsPerWeek: 60,
  /** First messages and invitations together. */
  totalOutreachPerDay: 25,
  totalOutreachPerWeek: 100,
  connectionRequestsPerSession: 5,
  /** Compared with everything that a batch has sent, invitations included. */
  messagesPerSession: 8,
  sendsPerSession: 8,
  // One entry for each stage of the warm-up. First touches are tested before invitations, and the day before
  // the week: if a limit tested early were lower, the user would read the wrong reason.
  rampInvitations: [8],
  rampInvitationsWeekly: [48],
  rampTotal: [15],
  rampTotalWeekly: [90],
};
