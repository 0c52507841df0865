// Extracts the actual text from a model's answer. Models announce their texts, put them in quotes, explain
// them, and write dashes where people write commas.

import { parseJson, readJsonObject } from '../json.ts';
import { withoutThoughts } from '../llm/provider-call.ts';
import { stripEmDashes } from '../style/dashes.ts';
import { isRefusal, writtenIn } from './answers.ts';

/** The plain text; empty when the model declines to write. */
export function plainText(answer: string): string {
  const text = unwrapped(withoutMarkdown(withoutFrame(withoutTokens(answer))));
  return stripEmDashes(GAPS.reduce((left, gap) => left.replace(gap, ''), text));
}

/** The text for sites that show Markdown. */
export const markdownText = (answer: string): string => stripEmDashes(editedText(answer));

/** For a user's text that the model has edited. Changes nothing else about the text. */
export const editedText = (answer: string): string => unwrapped(withoutFrame(withoutTokens(answer)));

function unwrapped(answer: string): string {
  const offered = firstOffered(withoutAnnouncement(withoutMarkup(answer)));
  const text = AROUND.reduce((left, sign) => left.trim().replace(sign, ''), offered).trim();
  return isRefusal(text) || NO_WORD.test(text) ? '' : text.replace(FENCED, '$1').replace(WRAPPED, '$2');
}

/** A line with only Markdown characters, left over from empty markup. */
const NO_WORD = /^[\s*_#~`>-]+$/;

/** Removes models' control tokens, and everything after a token that ends the turn. */
function withoutTokens(answer: string): string {
  return (
    withoutThoughts(answer)
      // A very long row of spaces means that the model got stuck.
      .replace(/\s{100,}/g, '\n\n')
      .replace(
        /^\s*(?:<\|(?:im_start|start_header_id)\|>\s*\w*\s*(?:<\|end_header_id\|>)?|<start_of_turn>\w*|<s>|<\|assistant\|>|\[\/INST\])/gi,
        '',
      )
      .replace(
        /(?:<\|(?:im_end|im_start|eot_id|end|endoftext|end_of_text|eom_id)\|>|<\/s>|<end_of_turn>|<eos>|\[\/?INST\])[\s\S]*$/i,
        '',
      )
  );
}

/** Extracts the text from JSON or a code block. Empty when the JSON was cut off. */
function withoutFrame(answer: string): string {
  const fences = answer.match(/```/g)?.length ?? 0;
  // Code that is followed by an explanation is a real answer to a question about code, so it stays.
  const isFramed = /^\s*```(?:\w*\s*\{|[\s\S]*```\s*$)/.test(answer) || fences % 2 === 1;
  const text = isFramed ? answer.trim().replace(/^```\w*\s+|\s*```$/g, '') : answer.trim();
  if (text.startsWith('{')) return writtenIn(readJsonObject(text) ?? {}) ?? '';
  const value = /^(?:"|\[\s*["{])/.test(text) ? parseJson(text) : undefined;
  const first = Array.isArray(value) ? value[0] : value;
  if (typeof first === 'string') return first;
  return first ? (writtenIn(first) ?? '') : text;
}

/** Removes tags around the whole text, which the site would display. Tags inside the text stay. */
function withoutMarkup(text: string): string {
  const isWrapped = /^\s*<(p|div|span|html|body|answer|response|reply|output|message|comment|text)>/i.test(
    text,
  );
  return (isWrapped ? text.replace(/<\/(p|div)>\s*/gi, '\n\n').replace(/<\/?[a-z]+\d?\s*\/?>/gi, '') : text)
    .replace(/(?:\s*<br\s*\/?>){2,}|\s*<br\s*\/?>(?=\s*$)/gi, '\n\n')
    .replace(/(?<=\p{L}[.,!?]["”]?)(?:\\n)+/gu, (breaks) => '\n'.repeat(breaks.length / 2));
}

const withoutMarkdown = (text: string) =>
  text.replace(/\*\*([\s\S]+?)\*\*/g, '$1').replace(/^#{1,6} +/gm, '');

const KINDS =
  'reply|tweet|post|thread|comment|response|answer|draft|version|message|dm|note|text|output|rewrite';
/** Words for kinds of texts in other languages. */
const FOREIGN_KINDS =
  'antwort|kommentar|respuesta|comentario|réponse|commentaire|risposta|commento|resposta|comentário|antwoord|odpowiedź|ответ|комментарий|回复|评论|返信|コメント|답글|댓글';
/** Words that describe a text that was written on request. */
const OF_TEXTS =
  '(?:short|shorter|brief|concise|casual|tone|natural|(?:\\d+ |the )?(?:characters|chars|words)|hashtags?|emojis?|limit|guidelines|tweaks?|changes|adjust\\w*|version|variations?)\\b';
const SERVES =
  'keeps|uses|stays|avoids|reacts|responds|addresses|follows|adds|engages|acknowledges|aims|maintains|references|provides|invites|encourages|is (?:short|brief|concise|casual|friendly|under|within|designed|meant)';
/**
 * A model's remarks about its text. Must not match a normal "let me know", only requests for feedback on tone
 * or length.
 */
const REMARK = [
  `notes?: (?:this|the|my) (?:${KINDS})\\b`,
  `i (?:chose|picked|selected|used|went with) (?:this|the) (?:${KINDS}|tone|approach)\\b`,
  `notes?:[^\\n]*\\b${OF_TEXTS}`,
  '(?:explanation|rationale|reasoning|tone|why (?:this|it) works|(?:character|word) count)\\b[^\\n]{0,20}:',
  `let me know if (?:you['’]d|you (?:would|want|need|prefer))[^\\n]*\\b(?:shorter|more concise|tone|casual|hashtags?|emojis?|tweaks?|changes|adjust\\w*|(?:version|variation)s?(?! of))\\b`,
  `(?:(?:want|would you like|do you want) me to|shall i|should i) (?:(?:make|adjust|change|tweak|rewrite) (?:it|this|the (?:tone|${KINDS}))|write (?:another|a (?:different|shorter|longer)))\\b[^\\n]*\\?`,
  `i (?:kept|made|wrote|aimed|tried|avoided|left out|went) (?:it|this|for|to keep|the (?:tone|reply|comment|text))\\b[^\\n]*\\b${OF_TEXTS}`,
  `(?:this|the|my) (?:reply|comment|response|tweet|draft|version) (?:\\w+ly )?(?:${SERVES})\\b`,
  'feel free to (?:adjust|edit|tweak) (?:it|this|the)\\b',
  'hope (?:this|that) (?:helps|works)[.!]*$',
].join('|');

/** Matches "Here is the reply:", but not what people write for readers, such as "Ok, here's the thing:". */
const HERE = `\\bhere(?:['’]s| is) (?:(?:what|how) i(?:['’]d| would)|what you(?:['’]ve| have)? (?:asked|requested)|[^\\n:]{0,40}\\b(?:${KINDS}|e-?mail|caption|sentence|suggestion|attempt|something|one(?= ?:)|(?<!my )take))\\b(?! (?:that )?(?:i|we) (?!would))[^\\n:]{0,40}`;

/** Headings of alternative texts. */
const OFFER = 'option|version|reply|response|comment|draft|alternative|variant|variation|choice';

/** Announcements before the text. Must not match "Here is the reply that I got:". */
const ANNOUNCEMENTS = [
  `(?:analysis|thought process|thinking|reasoning)\\W{0,3}:[^]{0,1500}?\\n\\W{0,5}(?:(?:final|my|suggested) )?(?:reply|response|comment|tweet|post|answer)\\W{0,3}:`,
  `[^\\n:]{0,80}\\bhere(?:['’]s| is) [^\\n:]{0,30}\\b(?:reply|comment|response|tweet|post) (?:that )?you (?:could|can|might|may) (?:post|leave|share|use|write)\\b[^\\n:]{0,60}:(?=\\s*\\n)`,
  `[^\\n:]{0,60}\\bhere are [^\\n:]{0,80}:(?=\\s*\\W*(?:${OFFER}) ?#?1\\b)`,
  `(?:i['’]d be |i['’]m )?(?:happy|glad) to help\\b[^\\n:]{0,30}${HERE}:(?=\\s*[\\n"“])`,
  `based on [^\\n:]{0,80}\\bi(?:['’]d| would) (?:reply|respond|comment)\\b[^\\n:]{0,40}:(?=\\s*[\\n"“])`,
  `(?:one|a|the|my) (?:possible|potential|suggested|proposed) (?:${KINDS})\\b[^\\n:]{0,40}:(?=\\s*[\\n"“])`,
  // "Sure! Here's a short reply:"
  `(?:(?:sure|certainly|of course|absolutely|okay|ok|got it)\\b[^\\n:]{0,12}(?:${HERE}|\\bhere (?:you go|it is))|here(?:['’]s| is) (?:my|an?|your|the|one)(?: [\\w-]+){0,3} (?:${KINDS})(?: for (?:you|this|the \\w+)| that fits| under [^:\\n]{0,30})?|here you go):(?=\\s)`,
].map((announcement) => new RegExp(`^${announcement}\\s*`, 'i'));
/** If a quotation follows an announcement, the quotation is the text, and the rest is an explanation. */
const QUOTED = /^(?:```\w*\n([\s\S]+?)(?:\n?```|$)|["“]([\s\S]+?)["”](?=\s*(?:\n\s*\n|$)))/;

function withoutAnnouncement(text: string): string {
  // If nothing follows the announcement, there is no text after it.
  const whole = `${text.trim()}\n`;
  const left = ANNOUNCEMENTS.reduce((rest, announcement) => rest.replace(announcement, ''), whole);
  const [, code, quoted] = (left !== whole && QUOTED.exec(left)) || [];
  return code ? withoutFrame(code) : (quoted ?? left).trim();
}

const OFFERS = new RegExp(
  `^\\W*(?:${OFFER}) ?#?(?:1|one)\\b[^\\n:]{0,30}[:\\n]\\s*([^]+?)\\n[\\s*#_-]*\\b(?:${OFFER}) ?#?(?:2|two)\\b[^\\n:]{0,30}[:\\n][^]*$`,
  'i',
);

/** The first of several alternative texts. Also handles an answer that contains the same text twice. */
function firstOffered(text: string): string {
  const half = text.slice(0, text.length / 2).trim();
  const isTwice = SENTENCE.test(half) && text.endsWith(half) && text.length - 2 * half.length <= 4;
  return isTwice ? firstOffered(half) : text.replace(OFFERS, '$1');
}
const SENTENCE = /\S\s+\S+\s+\S.*[.!?。！？]["”)]?$/s;

const GAP = '[\\[{<]{1,2}[^\\]}>\\n]{0,30}(?:name|recipient|user|author|handle)[^\\]}>\\n]{0,20}[\\]}>]{1,2}';
/** Greetings and signatures with a placeholder for a name. */
const GAPS = [
  new RegExp(`^(?:hi|hey|hello|dear) ${GAP}[,!:]?\\s*|^(?:hi|hey|hello) there[,!.:]?\\s*\\n\\s*`, 'i'),
  new RegExp(`\\n\\s*(?:[\\p{L} ]{2,20},?\\s*\\n?\\s*)?${GAP}\\s*$`, 'iu'),
];

/** What can be around the text. Removed in this order. */
const AROUND = [
  new RegExp(`^(?:${FOREIGN_KINDS}|assistant) ?[:：]\\s*`, 'i'),
  // "Reply: ..."
  /^(?:(?:your|my|the|final|suggested|proposed|short|draft|revised|rewritten) )*(?:reply|comment|tweet|post|response|draft|message|dm|rewrite)(?: \d(?![\s\S]*\b2:)| text| draft)?\s*(?::\s+|\n)/i,
  /^(?:replying|responding|in reply) to @?[\w.]+:\s+/i,
  // Remarks after the text, in brackets or in a separate paragraph.
  new RegExp(
    `\\s*[(\\[](?:${REMARK}|reason: |kept (?:it|this|to|short|under|within)\\b|(?:under |within |about |~)?\\d+ (?:characters|chars|words)\\b|\\d(?:-\\d)? sentences?\\b)[^()\\[\\]]*[)\\]]\\.?\\s*$`,
    'i',
  ),
  /\n\W{0,20}(?:(?:explanation|rationale|reasoning|why (?:this|it) works)\b[^\n:]{0,20}:\W{0,3}\n|notes?: this (?:reply|comment|response|tweet)\b)[\s\S]{0,500}$/i,
  // If more of the text follows a remark, even just a name, the remark is part of the text.
  new RegExp(
    `(?:\\n\\s*(?:-{3,}|\\*{3,}|_{3,})?\\s*\\W{0,3}(?:${REMARK})(?:(?!\\n[^\\S\\n]*\\n)[^]){0,300})+$`,
    'i',
  ),
  // A second alternative text.
  new RegExp(`\\n\\s*(?:or:?\\s*\\n|alternative (?:${KINDS}):)[^]*$|\\n\\s*\\n\\s*alternative:[^]*$`, 'i'),
  /\n\s*(?:-{3,}|\*{3,}|_{3,})\s*$/,
  // The number of words or characters, which some models add.
  /(?<=[.!?"”])\s*(\((?:[\w ]+, )?~?\d+ (characters|chars|words)\)|\(?(character|word) count:? ?\d+\)?)\.?$/i,
];

/** A code block that is left after the remark below it was removed. */
const FENCED = /^```\w*\n([^`]+)\n```$/;
/** Matches a text that is quoted as a whole, but not one that only begins and ends with quoted words. */
const WRAPPED = /^(["']|[“„«](?=[^“”„«»]*[”“»]$))((?:(?!\1).)*(?:\s\1.*)?)(?:\1|[”“»])$/s;
