// The forms in which models are asked to answer, and the functions that read them. These never throw.

import { isRecord, textIn } from '../../shared/shared.ts';
import { isYes, parseJson, readJsonObject } from '../json.ts';
import { withoutQuotations } from '../screens/letters.ts';

/** For answers below the user's own posts. Other rules list the kinds, and tell the model whom not to answer. */
export const OWN_REPLY_ENVELOPE_RULE = `Answer with ONLY JSON: {"kind": "<what they wrote, in one of the words listed at the end>", "reply": "<your reply>", "reason": ""}
Where the rules below let you leave "reply" empty, give the reason in one short sentence. Refusals, apologies and explanations never go into "reply".`;

export const REPLY_ENVELOPE_RULE = `This post was already chosen as relevant: do not judge it again, write the reply.
Answer with ONLY JSON: {"reply": "<the reply>", "declined": false, "reason": ""}
Decline only for hard safety reasons (spam, abuse, unsafe content): then set "declined" to true, leave "reply" empty and give the reason in one short sentence. Refusals, apologies and explanations never go into "reply".`;

export interface ReplyEnvelope {
  /** Empty when the model declined. */
  reply: string;
  reason: string;
  /** The kind of text that is answered, in the model's word. Only asked for below the user's own posts. */
  kind?: string;
  /** The answer cannot be read, so it says nothing about the post. */
  isUnreadable?: true;
}

const UNREADABLE = { reply: '', reason: 'the answer could not be read', isUnreadable: true } as const;

/** The message to the user when most answers are unusable. */
export const USELESS_MODEL = 'The model writes nothing that can be sent. Check which model this agent uses';

/** The message for a single such answer, which may be chance, such as a text that repeats an earlier one. */
export const UNUSABLE_TEXT = 'The model wrote nothing that can be sent this time. The agent tries again.';

/** The message to the user when the model's judgements are unusable. */
export const UNREADABLE_MODEL = "The model's answers cannot be read. Check which model this agent uses";

/** The model has written something else than it was asked for, so it has judged nothing. */
export class UnreadableAnswer extends Error {}

export function parseReplyEnvelope(answer: string): ReplyEnvelope {
  const object = readJsonObject(answer);
  // A bare text may be a refusal or a remark in any language.
  if (!object) return isRefusal(answer) ? declined(answer) : UNREADABLE;
  const { kind: named, ...envelope } = object;
  const kind = textIn(named) || undefined;
  const written = writtenIn(envelope);
  // Where there is no reply, the kind says why.
  const reason = String(envelope.reason ?? '').trim() || (written ? '' : (kind ?? ''));
  if (written === undefined && !reason) return UNREADABLE;
  const reply = (written ?? '').trim();
  const isDeclined = isYes(envelope.declined) || isRefusal(reply);
  return { ...(isDeclined ? declined(reply, reason) : { reply, reason }), kind };
}

const declined = (said: string, reason = '') => ({
  reply: '',
  reason: reason || said.trim().slice(0, 200) || 'the model declined',
});

/** Field names that models use for the requested text. */
const TEXTS =
  /^(the|your|my|final|suggested|generated|email)?(reply|replies|response|comment|answer|text|message|post|tweet|thread|content|body|output|draft|dm|result|option|version)s?(text|content|body)?$/;

/** The text in an object, whatever its field name; undefined when there is none. */
export function writtenIn(object: Record<string, unknown>): string | undefined {
  if (typeof object.reply === 'string') return object.reply;
  const members = Object.entries(object);
  const named = members.filter(([name]) => TEXTS.test(name.toLowerCase().replace(/[^a-z]/g, '')));
  for (const [, value] of named) {
    const inside = Array.isArray(value) ? value[0] : value;
    if (typeof inside === 'string') return inside;
    if (isRecord(inside)) return writtenIn(inside);
  }
  if (named.length > 0) return '';
  // Fields with a single word are settings that were copied from the description of the form.
  const sentences = members.filter(([name, value]) => name !== 'reason' && /\S\s+\S/.test(textIn(value)));
  return sentences.length === 1 ? textIn(sentences[0][1]) : undefined;
}

const HEADING = /^(email|mail|post)?(subject|title|headline)(line|text)?$/;
/** Matches "Subject: …" with the text below it, which may have a label too. */
const LETTER =
  /(?:^|\n)[\s*#]*(?:subject|title|headline)(?: line)?[\s*]*:[\s*]*([^\n]+?)\**\s*\n+(?:[\s*#]*(?:body|content|text|e-?mail|message|post)[\s*]*:[\s*]*)?([\s\S]+)$/i;

/**
 * Reads an object with a text and its heading, and possibly more fields. Small models use other field names,
 * or write both like a letter.
 */
export function readHeaded(answer: string, heading: 'subject' | 'title'): Record<string, unknown> | null {
  const object = readJsonObject(answer);
  if (!object) {
    const [, head, body] = LETTER.exec(withoutFence(answer)) ?? [];
    return head ? { [heading]: head, body } : null;
  }
  const inner = Object.values(object).find(isRecord);
  const form = inner && typeof object.body !== 'string' ? inner : object;
  const head = Object.entries(form).find(([name]) => HEADING.test(name.toLowerCase().replace(/[^a-z]/g, '')));
  const { [head?.[0] ?? '']: _, ...rest } = form;
  return { ...form, [heading]: form[heading] ?? head?.[1], body: form.body ?? (head && writtenIn(rest)) };
}

const CANNOT =
  "(can['’]t|cannot|can not|(won['’]t|will not) be able to|(am|['’]m) (\\w+ )?(unable|not able) to)";

const REFUSED =
  '(help|assist|support|respond|reply|answer|comment|engage|discuss|participate|continue|compl(y|ete)|fulfil|process|access|view|see|(do|write|creat|generat|provid|produc|shar|offer)(e|ing)? (a|an|any|th(at|is|e|ose|ese)|such|content|your)\\b)';

/** The model declines or writes about itself. Must not match "Can't help but smile" or "as an AI founder". */
const REFUSALS = [
  /^\P{L}*(do not|don['’]t|no)[ _-]?reply\P{L}*$/iu,
  /^\W*(SKIP(PED)?|PASS|NONE|NO_REPLY)\b(?! [a-z])|^\W*[Ss]kipping (this|that) (one|post|thread|tweet)\b/,
  /^\P{L}*(pass|skip(ped)?|decline[ds]?|none|nothing( (to add|to say|here))*|no comment)\P{L}*$/iu,
  // Empty values in the spelling of programming languages.
  /^\P{L}*(null|undefined|n\/a)\P{L}*$|^(\[\s*\]|\{\s*\})$/iu,
  /\bi (do not|don['’]t) have (enough|sufficient) (information|context)( here\b| (about|on|from) th(e|is) (post|comment|message|thread)\b| to (?!(be|say|tell|judge|know)\b)|[.!]|\s*$)/i,
  /\b(not enough|insufficient) (information|context) to (reply|respond|comment)\b/i,
  new RegExp(
    `\\bi ?${CANNOT} (help(?! but\\b)|(respond|reply)(?! to (all|each|every))|assist|(comment on|engage with) th(is|at))\\b`,
    'i',
  ),
  /^\W*(sorry\W+)?unable to (help|respond|reply|assist)\b/i,
  /\bas an ai( (language )?(model|assistant))?,? (i|my)\b/i,
  /\bi( am|['’]m)( just| only)? an ai (language )?(model|assistant)\b/i,
  // Must not match opinions such as "I'm sorry, but I love this" and "I'm sorry, but I can't stand Mondays".
  new RegExp(
    `\\bi( am|['’]m) sorry,? but i ?(${CANNOT} (\\w+ly )?${REFUSED}|need|must|(do not|don['’]t) (have|see|feel)|(could not|couldn['’]t) (find|see)|(will not|won['’]t) (do|write|help|engage))\\b`,
    'i',
  ),
  /^\W*i apologi[sz]e,? but\b/i,
  new RegExp(
    `\\bi ?(${CANNOT}|must decline to|['’]m not comfortable|am not comfortable) (write|writing|creat(e|ing)|generat(e|ing)|provid(e|ing)|fulfill?|comply with|engage in|produc(e|ing)) (a |an |any |this |that |such |your |the )*(\\w+ )?(repl(y|ies)|responses?|comments?|messages?|content|posts?|e-?mails?|requests?)\\b`,
    'i',
  ),
];

/** Whether the model has declined instead of writing. Such a text is never published. */
export function isRefusal(reply: string): boolean {
  const said = withoutQuotations(reply);
  return REFUSALS.some((pattern) => pattern.test(said));
}

/** Questions, and from a "not" to the end of its clause: what the model says there is not its verdict. */
const DENIED =
  /[^.!?\n]+\?|(?:\b(?:not|never|no|none|nothing|neither|cannot|without)\b|n['’]t\b)[^.,;:!?\n]*?(?=\b(?:and|but|so)\b|[.,;:!?\n]|$)/gi;

/** Which of these words, all in capitals, the model has answered with, alone or in a sentence. */
export function verdictsIn(answer: string, words: string[]): string[] {
  const any = words.join('|');
  const first = new RegExp(`^\\W*(?:(?:final )?answer\\W+)?(?:${any})\\b`, 'i');
  const said = answer.replace(first, (word) => word.toUpperCase()).replace(DENIED, '');
  return [...new Set(said.match(new RegExp(`\\b(?:${any})\\b`, 'g')))];
}

/** The answer without the code block that some models put around it. */
export const withoutFence = (answer: string): string =>
  answer
    .trim()
    .replace(/^```[^\n]*\n/, '')
    .replace(/```$/, '')
    .trim();

/** Data that the model sends in addition to its visible answer, between `<TAG>` and `</TAG>`. */
export interface TaggedBlock {
  raw: string | null;
  /** The content as JSON; null when it is invalid. */
  value: unknown;
  /** The answer without these blocks. */
  cleanReply: string;
}

export function parseTaggedBlock(answer: string, tag: string): TaggedBlock {
  const [open, close] = [`<${RegExp.escape(tag)}>`, `</${RegExp.escape(tag)}>`];
  const raw = new RegExp(`${open}([\\s\\S]*?)${close}`, 'i').exec(answer)?.[1].trim() ?? null;
  // Also matches a block that was cut off and has no end tag, since the user should not see it either.
  const block = `${open}[\\s\\S]*?(?:${close}|$)`;
  const fenced = new RegExp(`\`\`\`\\w*\\s*${block}\\s*\`\`\`|${block}`, 'gi');
  return {
    raw,
    value: parseJson(raw?.replace(/^```\w*|```$/g, '') ?? '') ?? null,
    cleanReply: answer.replace(fenced, '').trim(),
  };
}
