// What a connected assistant can and cannot do.

export const EXAMPLES = ['tighten the tone on my LinkedIn agent', "show me tomorrow's scheduled posts"];

/**
 * Shown below the commands, and only while the connection is enabled. This is text alone and
 * enforces nothing, so a change to what a connected assistant may do, or to the address, has to be
 * repeated here by hand.
 */
export const NOTE =
  'Keep Tarvo AI running while you use it. The connection stays on this computer (127.0.0.1) and gets a new key at every start. It can read, edit, approve, schedule and send outreach drafts. Approving a message never sends it: sending is always a request of its own that names the exact drafts, and it keeps to the same daily limits and pauses as the Send button here. A post or reply that it approves gets a time in your calendar, and goes out then. It can run any configured agent once with its current settings: automatic social agents may publish at once, review agents write drafts, and outreach agents research people and queue drafts. A run does not change the recurring schedule. It can also publish a named social draft when you ask for it.';

/**
 * Drawn as a numbered list, so the order of the entries is the order of the workflow.
 */
export const STEPS = [
  'Your agents prepare drafts while you work.',
  'Ask your assistant to go through everything that waits for you.',
  'Rewrite and approve the batch in one conversation. Tarvo AI takes care of when and how it goes out.',
];

/**
 * Each pair becomes a term and its description, in this order, whether or not the connection is
 * enabled. The strings are inserted as plain text: markup in them would appear literally.
 */
export const CAPABILITIES: [name: string, what: string][] = [
  [
    'Agents',
    'Read the full configuration and what its fields mean, then adjust identity, targeting, style, limits or schedule.',
  ],
  ['Drafts', 'Read the review queue, edit, approve or reject.'],
  ['Calendar', 'See what is scheduled, move a time, retry a failed post, cancel one.'],
  [
    'DM outreach',
    'Read queued direct messages, reword the batch, approve chosen ones, skip a prospect, and send the approved set when you ask for it.',
  ],
  [
    'Email outreach',
    'Read the queue, edit subject and body, correct a recipient, approve, schedule or cancel a send, and send the approved set when you ask for it.',
  ],
];
