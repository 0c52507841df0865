// Detects texts that are too hostile to be answered.

/** Insults to the reader. Disagreement, criticism and swearing are fine. */
const HOSTILE = [
  /\b(you|you['’]re|you are|ur|u r|this guy|what an?)\s+((such )?an?\s+|a (total|complete)\s+)?(idiot|moron|clown|loser|fraud|grifter|scammer|imbecile|dumbass|joke)\b/i,
  /\b(stfu|shut up|kys|kill yourself|go die)\b/i,
  /\bf+u+c*k+\s*(you|off|u)\b/i,
  /\b(delete your account|nobody asked(?! for(?! you))|cope harder|touch grass)\b/i,
];

export const isHostile = (text: string) => HOSTILE.some((pattern) => pattern.test(text));
