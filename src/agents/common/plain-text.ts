// The text itself, out of what a model answered. Models announce their texts, wrap them in quotes, explain them, and
// write dashes where people write commas.

import { isRefusal, readJsonObject, stripEmDashes } from '../../generation/generation.ts';

/** Empty when the model declines to write. */
export function plainText(answer: string): string {
  const text = AROUND.reduce(
    (left, sign) => left.trim().replace(sign, ''),
    withoutFrame(withoutTokens(answer)).replace(/\*\*(.+?)\*\*/g, '$1'),
  ).trim();
  return isRefusal(text) ? '' : stripEmDashes(text.replace(WRAPPED, '$2'));
}

/** What steers models, and what they thought aloud. What comes after the end of a turn was not meant for anybody. */
function withoutTokens(answer: string): string {
  return answer
    .replace(/<think(?:ing)?>[\s\S]*?<\/think(?:ing)?>/gi, '')
    .replace(
      /^\s*(?:<\|(?:im_start|start_header_id)\|>\s*\w*\s*(?:<\|end_header_id\|>)?|<start_of_turn>\w*|<s>|<\|assistant\|>|\[\/INST\])/gi,
      '',
    )
    .replace(
      /(?:<\|(?:im_end|im_start|eot_id|end|endoftext|end_of_text|eom_id)\|>|<\/s>|<end_of_turn>|<eos>|\[\/?INST\])[\s\S]*$/i,
      '',
    );
}

/** Some answer with data or code although they were asked for a text. Of data that was cut off nothing is left. */
function withoutFrame(answer: string): string {
  const text = answer.trim().replace(/^```\w*\s+|\s*```$/g, '');
  if (!text.startsWith('{')) return text;
  const value = Object.values(readJsonObject(text) ?? {}).find((part) => typeof part === 'string');
  return value ?? '';
}

const KINDS =
  'reply|tweet|post|thread|comment|response|answer|draft|version|message|dm|note|text|output|rewrite';
/** The same where others than English readers are answered. */
const FOREIGN_KINDS =
  'antwort|kommentar|respuesta|comentario|réponse|commentaire|risposta|commento|resposta|comentário|antwoord|odpowiedź|ответ|комментарий|回复|评论|返信|コメント|답글|댓글';
/** What texts are praised for by whoever wrote them to order. */
const OF_TEXTS =
  '(?:short|shorter|brief|concise|casual|tone|natural|(?:\\d+ |the )?(?:characters|chars|words)|hashtags?|emojis?|limit|guidelines|tweaks?|changes|adjust\\w*|version|variations?)\\b';
/** How somebody goes on who explains the text, as nobody ends a text of their own: those also "let you know". */
const REMARK = [
  `notes?:[^\\n]*\\b${OF_TEXTS}`,
  '(?:explanation|rationale|reasoning|tone|why (?:this|it) works|(?:character|word) count)\\b[^\\n]{0,20}:',
  `let me know if (?:you['’]d|you (?:would|want|need|prefer))[^\\n]*\\b${OF_TEXTS}`,
  `(?:(?:want|would you like|do you want) me to|shall i|should i) (?:make|adjust|change|write|try|tweak|rewrite)\\b[^\\n]*\\?`,
  `i (?:kept|made|wrote|aimed|tried|avoided|left out|went) (?:it|this|for|to keep|the (?:tone|reply|comment|text))\\b[^\\n]*\\b${OF_TEXTS}`,
  'this (?:reply|comment|response|tweet) (?:keeps|uses|stays|avoids|reacts|responds|addresses|follows|adds|engages|acknowledges|is (?:short|brief|concise|casual|under|within))\\b',
  'feel free to (?:adjust|edit|tweak) (?:it|this|the)\\b',
  'hope (?:this|that) (?:helps|works)[.!]*$',
].join('|');

/** In this order. */
const AROUND = [
  // "Sure! Here's a short reply:", but not what people tell after "Here is the reply that I got:".
  new RegExp(
    `^((sure|certainly|of course|absolutely|okay|ok|got it)\\b[^\\n:]{0,12}\\b(here(['’]s| is)\\b[^\\n:]{0,60})|here(['’]s| is) (my|an?|your|the|one)( [\\w-]+){0,3} (${KINDS})( for (you|this|the \\w+)| that fits| under [^:\\n]{0,30})?|here you go):\\s+`,
    'i',
  ),
  new RegExp(`^(?:${FOREIGN_KINDS}|assistant) ?[:：]\\s*`, 'i'),
  // "Reply: ..."
  /^(?:#+ *)?(?:(?:your|my|the|final|suggested|proposed|short|draft|revised|rewritten) )*(?:reply|comment|tweet|post|response|draft|message|dm|rewrite)(?: \d| text| draft)?\s*:\s+/i,
  // Remarks behind the text, in brackets or in a paragraph of their own.
  new RegExp(
    `\\s*[(\\[](?:${REMARK}|kept |under |within |about |~?\\d+ (?:characters|chars|words)\\b)[^()\\[\\]]*[)\\]]\\.?\\s*$`,
    'i',
  ),
  new RegExp(`\\n\\s*(?:-{3,}|\\*{3,}|_{3,})?\\s*\\W{0,3}(?:${REMARK})[^]{0,300}$`, 'i'),
  // A second text, to choose from.
  /\n\s*(?:or:?\s*\n|alternative(?: \w+)?:)[\s\S]*$/i,
  /\n\s*(?:-{3,}|\*{3,}|_{3,})\s*$/,
  // They were asked to count, and tell the result after the last sentence.
  /(?<=[.!?"”])\s*(\((?:[\w ]+, )?~?\d+ (characters|chars|words)\)|\(?(character|word) count:? ?\d+\)?)\.?$/i,
];

/** In quotes as a whole: a text may also begin or end with a word in quotes. */
const WRAPPED = /^(["']|[“„«](?=[^“”„«»]*[”“»]$))((?:(?!\1).)*(?:\s\1.*)?)(?:\1|[”“»])$/s;
