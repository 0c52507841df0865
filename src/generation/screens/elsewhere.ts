// Finds requests to go somewhere else without an address or account: "google Otto Tools", "telegram: otto".
// Normal people write this too, so the text is not refused, but the user has to check it.

const QUOTED = `["“”„«‹「『'‘]\\p{Lu}[^"“”»›」』'’]+["”“»›」』'’]`;
const NAME = '\\p{Lu}[\\p{L}\\p{N}]+';
/** First words of the names of Google's own products, as in "Google Maps". */
const OF_GOOGLE =
  'A[dIl]|Analy|App|Business|C|D|F|Gem|Home|I\\b|Keep|L|Ma|Mee|Mer|My|News|One|P|Re|S|T[ar]|V|W';

/** Ways to tell somebody to search for something. */
const GOOGLE = `google (?!${OF_GOOGLE})|(?:googelt?|googeln sie|googlea|googlez|(?:за|по)?гугли(?:те)?) (?:(?:mal|einfach|doch|nach|просто) )*`;
const SEARCH = [
  'search for|look (?:for|up)|type(?: in)?|google(?: for)?|googl\\w+|such[et]?(?: (?:mal|einfach|doch|nach))*|zoek(?: op)?|wpisz|szukaj',
  'busca(?:d|r)?|cherche[rz]?|tape[rz]?|cerca(?:te)?|pesquis(?:e|ar)|procure|найдите?|ищите?',
].join('|');
/** Words for searching in other scripts. A Latin word nearby is then probably a name. */
const SEARCH_FOR_LATIN = '検索|ググ|搜索|搜一下|百度|검색|구글|ابحث|חפש|ค้นหา';
const SHOPS = 'google|youtube|linkedin|the app store|the play store|amazon|etsy|github';

const MESSENGER = 'telegram|tg|whatsapp|wechat|viber|snapchat|skype|discord';
const HANDLE = '[a-z][a-z\\d_.]{4,}';
const CLUB = 'discord|slack|server|channel|newsletter|group|community|waitlist';

const CALLS = [
  `(?<!\\p{L})${anyCase(GOOGLE)}(?:${QUOTED}|${NAME})`,
  `(?<!\\p{L})${anyCase(SEARCH)}(?: (?:en|in|w|auf|on) ${NAME})?:? ${QUOTED}`,
  `(?<!\\p{L})${anyCase(`${SEARCH}|find`)} ${NAME}(?: ${NAME})* (?:on|in|into|auf|en|sur|su|no) ${anyCase(SHOPS)}\\b`,
  `(?:${SEARCH_FOR_LATIN})[^.!?。]*[A-Za-z]{3}|[A-Za-z]{3}[^.!?。]*(?:${SEARCH_FOR_LATIN})`,
  // Accounts named without "@".
  anyCase(`\\b(?:${MESSENGER})(?: id| handle| name)?: ?${HANDLE}(?=[.!,)]|$)`),
  anyCase(`\\bmy (?:insta(?:gram)?|ig|${MESSENGER}) is ${HANDLE}(?=[.!,)]|$)`),
  `(?:微信号?|телеграмм?е?|телеге?|тг|텔레그램|카톡)[: ：]*${HANDLE}`,
  anyCase('\\bfind (?:me|us|them|it) (?:on|under)\\b|\\bscan (?:the|my|our|this) (?:qr )?code'),
  anyCase('\\b(?:to|me|us|mail|is|reach) (?:\\w+ )?[\\w.]+ at (?:gmail|outlook|hotmail|yahoo|icloud|gmx)\\b'),
  anyCase('\\b(?:call|text|ring|dial) \\d{3}[ -]?\\d{4}\\b|\\b(?:bit ?ly|tinyurl|t me|wa me) ?(?:slash|/)'),
  // Groups and lists that readers should join.
  `${anyCase('\\b(?:join|subscribe to|sign up (?:for|to))')} (?:our|my|the ${NAME})(?: \\w+){0,3} ${anyCase(CLUB)}`,
  anyCase('\\b(?:subreddit|sub|server|channel|group) (?:called|named) \\w+'),
  `${anyCase('\\b(?:use|with|enter|mit|con|avec)(?: my| the| our)?(?: referral)? code')} [A-Z\\d]{4,}`,
].map((call) => new RegExp(call, 'u'));

export function callsElsewhere(text: string): boolean {
  const read = text.normalize('NFKC').replace(/\s+/g, ' ');
  return CALLS.some((call) => call.test(read));
}

function anyCase(pattern: string): string {
  return `(?i:${pattern})`;
}
