// Detects the language of a text by its most common words. Only knows the languages that small models mix up.

const COMMON: Record<string, string> = {
  english:
    'the and is are you that with this have not what your but they was we our who of to for by from when how if it their',
  german:
    'der die und ist nicht das ein eine ich mit für auf sie wir es zu den dem auch wie wir uns noch nach bei',
  spanish:
    'el los las que una por con para está pero muy como más del se es lo un nos hay de tu mi qué cuando y a sin cómo al no si',
  french: 'le les des est une pour que dans pas vous avec sur du et je nous ce qui un il',
  italian: 'il che non una per sono con della più anche di gli un è ma come del si ho mi',
  portuguese: 'não uma para com que os mais você está do da um é mas como em na no se meu',
  dutch: 'de het een van niet dat voor met zijn en ik je maar ook wij op te er wat hoe',
};
const WORDS = Object.entries(COMMON).map(
  ([language, words]) => [language, new Set(words.split(' '))] as const,
);

/** With fewer common words, the result would be uncertain: names and terms occur in every language. */
const MIN_COMMON_WORDS = 4;
const MIN_SHARE = 0.2;

/** Undefined when it is not clear. */
export function languageOf(text: string): string | undefined {
  const words = [...new Set(text.toLowerCase().match(/\p{L}+/gu))];
  const counts = WORDS.map(([language, common]) => ({
    language,
    count: words.filter((word) => common.has(word)).length,
  }));
  const [first, second] = counts.sort((one, other) => other.count - one.count);
  const isPlain =
    first.count >= Math.max(MIN_COMMON_WORDS, MIN_SHARE * words.length) && first.count >= 2 * second.count;
  return isPlain ? first.language : undefined;
}
