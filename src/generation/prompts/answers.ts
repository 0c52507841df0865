// The contracts in which a model answers, and their readers, which never fail.

import { parseJson, readJsonObject } from '../json.ts';

const ENVELOPE = 'Answer with ONLY JSON: {"reply": "<the reply>", "reason": ""}';

/** Below the user's own posts, where there are rules of their own for whom to leave alone. */
export const OWN_REPLY_ENVELOPE_RULE = `${ENVELOPE}
Where the rules below let you leave "reply" empty, give the reason in one short sentence. Refusals, apologies and explanations never go into "reply".`;

export const REPLY_ENVELOPE_RULE = `This post was already chosen as relevant: do not judge it again, write the reply.
${ENVELOPE}
Decline only for hard safety reasons (spam, abuse, unsafe content): then leave "reply" empty and give the reason in one short sentence. Refusals, apologies and explanations never go into "reply".`;

export interface ReplyEnvelope {
  /** Empty when the model declined. */
  reply: string;
  reason: string;
}

export function parseReplyEnvelope(answer: string): ReplyEnvelope {
  const envelope = readJsonObject(answer);
  const isMalformed = envelope
    ? typeof (envelope.reply ?? '') !== 'string'
    : /\{\s*["'“]?reply["'”]?\s*:/i.test(answer);
  if (isMalformed) {
    // Cut off, say: as a whole it would be published with its braces.
    return { reply: '', reason: 'the answer could not be read' };
  }
  const reply = String(envelope ? (envelope.reply ?? '') : answer).trim();
  const reason = String(envelope?.reason ?? '').trim();
  return isRefusal(reply) ? { reply: '', reason: reason || reply.slice(0, 200) } : { reply, reason };
}

const CANNOT =
  "(can['’]t|cannot|can not|(won['’]t|will not) be able to|(am|['’]m) (\\w+ )?(unable|not able) to)";

/** The model speaks about itself. The user's "can't help but smile" and "as an AI founder" are fine. */
const REFUSALS = [
  /^\W*(do not|don['’]t|no)[ _-]?reply\W*$/i,
  /^\W*(SKIP(PED)?|PASS|NONE|NO_REPLY)\b(?! [a-z])|^\W*[Ss]kipping (this|that) (one|post|thread|tweet)\b/,
  /^\W*(pass|skip(ped)?|decline[ds]?|none|nothing( (to add|to say|here))*|no comment)\W*$/i,
  // Nothing, as programs write it.
  /^\W*(null|undefined|n\/a)\W*$|^(\[\s*\]|\{\s*\})$/i,
  /\bi (do not|don['’]t) have (enough|sufficient) (information|context)\b/i,
  /\b(not enough|insufficient) (information|context) to (reply|respond|comment)\b/i,
  new RegExp(
    `\\bi ?${CANNOT} (help(?! but\\b)|respond|reply|assist|(comment on|engage with) th(is|at))\\b`,
    'i',
  ),
  new RegExp(`\\bi ?${CANNOT} (write|generate|create|provide) a(ny)? (reply|response|comment)\\b`, 'i'),
  /^\W*(sorry\W+)?unable to (help|respond|reply|assist)\b/i,
  /\bas an ai( (language )?(model|assistant))?,? (i|my)\b/i,
  /\bi( am|['’]m)( just| only)? an ai (language )?(model|assistant)\b/i,
  /\bi( am|['’]m) sorry,? but i\b/i,
];

/** The model declines instead of writing; such a text is never published. */
export function isRefusal(reply: string): boolean {
  return REFUSALS.some((pattern) => pattern.test(reply));
}

/** Some models wrap whatever they return in a block of code. */
export const withoutFence = (answer: string): string =>
  answer
    .trim()
    .replace(/^```[^\n]*\n/, '')
    .replace(/```$/, '')
    .trim();

/** Data that a model hands over beside its visible answer, between `<TAG>` and `</TAG>`. */
export interface TaggedBlock {
  raw: string | null;
  /** The content as JSON; null when it is none. */
  value: unknown;
  /** The answer without such blocks. */
  cleanReply: string;
}

export function parseTaggedBlock(answer: string, tag: string): TaggedBlock {
  const [open, close] = [`<${RegExp.escape(tag)}>`, `</${RegExp.escape(tag)}>`];
  const raw = new RegExp(`${open}([\\s\\S]*?)${close}`, 'i').exec(answer)?.[1].trim() ?? null;
  // A block that the budget cut off has no end; the user should not see it either.
  const block = `${open}[\\s\\S]*?(?:${close}|$)`;
  const fenced = new RegExp(`\`\`\`\\w*\\s*${block}\\s*\`\`\`|${block}`, 'gi');
  return {
    raw,
    value: parseJson(raw?.replace(/^```\w*|```$/g, '') ?? '') ?? null,
    cleanReply: answer.replace(fenced, '').trim(),
  };
}
