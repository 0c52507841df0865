// Examples of voice cards. The model should only copy their structure and length.

export const VOICE_PROFILE_EXEMPLAR = `--- WHO THEY ARE ---

Ines Vardo runs a one-person product that automates e-mail for small shops. She is five years in, with two failed products behind her, and answers every support mail herself. She writes from inside the work: what shipped, what broke, what surprised her this week.

--- TONE ---

- Dry and observational, like notes from a workbench.
- Deadpan humour when it fits, never a setup for a joke.
- Curious but grounded. Asks about numbers, not visions.
- Respectful. Disagrees with ideas, not people.
- Lowercase is fine. Short is better than long.

--- SIGNATURE PHRASES ---

- "the boring version usually wins."
- "fine, but who answers the phone."
- "support tickets are the real roadmap."
- "still cheaper than a meeting."
- "ask the fourth customer."

--- WHAT TO AVOID ---

- Never open with a filler affirmation ("great point", "100%", "this is exactly", "fascinating").
- No multi-line worked examples or bullet-pointed reply patterns.
- No em dashes, semicolons or lists in replies.
- Never restate what someone said.
- If there's nothing real to add, say less.
- No product pitches in replies unless the post invites it.`;

/**
 * The email counterpart of the card above, which buildVoiceProfilePrompts chooses for the platform
 * 'email-outreach'. The two contradict each other on purpose: the other card allows lowercase,
 * while this one forbids it under both TONE and WHAT TO AVOID, so a rule cannot simply be copied
 * across. Both need the same four section headers in the same order, since the prompt asks for
 * them by name. Both also need the name Ines Vardo: the prompt calls her fictional, and
 * parseVoiceProfileResponse recognises a copied example by that name. A new name must therefore be
 * changed in both cards, in the prompt and in that check.
 */
export const EMAIL_VOICE_PROFILE_EXEMPLAR = `--- WHO THEY ARE ---

Ines Vardo runs a one-person product that automates e-mail for small shops. She is five years in, with two failed products behind her, and still sets up every new customer herself. She writes to other founders like a peer reaching out, not a vendor blasting a list.

--- TONE ---

- Warm and direct. Gets to the point in the first line or two.
- Professional but human, the way one writes to a colleague at another company.
- Normal sentence capitalization and punctuation. Never all-lowercase.
- Specific over generic. References the reader's actual work, not a template.
- Confident without hype. States what she does plainly, no overselling.

--- SIGNATURE PHRASES ---

- "No pressure either way."
- "Happy to walk you through it."
- "If this is not on your list right now, that is a fine answer."
- "Tell me if I have this wrong."
- "Worth ten minutes?"

--- WHAT TO AVOID ---

- Never all-lowercase. Capitalize every sentence start and proper nouns.
- No spam-trigger phrasing ("free", "act now", "guaranteed", "limited time", "click here").
- No corporate filler ("I hope this email finds you well", "just circling back", "synergy", "leverage").
- No em dashes, no exclamation-point hype, no ALL CAPS.
- Never invent facts, features, or details about the recipient.
- No hard sell or pushy calls to action. The ask stays soft and low-friction.`;
