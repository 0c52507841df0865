// The words that the sites write on their buttons, fields and notices, in English. Only this table knows them.
// A word proves that something is there. That it is missing proves nothing where the site speaks another
// language.

const LABELS = {
  /** The button that opens the field for a comment, and the one that sends it. */
  'linkedin.comment': /^comment$/i,
  /** The link with the number of comments, which can show the same text. */
  'linkedin.comments-on': /comments? on /i,
};

export type Label = keyof typeof LABELS;

/** `unknown`: the page is not in English, and may say the same in other words. */
export type Answer = 'yes' | 'no' | 'unknown';

/** Whether one of the texts says this. `language` is the one that the page names, such as "en-US". */
export const says = (texts: string[], label: Label, language: string): Answer =>
  answer(texts, LABELS[label], isEnglish(language));

function answer(texts: string[], words: RegExp, isKnown: boolean): Answer {
  if (texts.some((text) => words.test(text.trim()))) return 'yes';
  return isKnown ? 'no' : 'unknown';
}

/** A page that names no language is taken for English. */
export const isEnglish = (language: string): boolean => /^(en\b|$)/i.test(language);

const table = Object.entries(LABELS).map(([label, words]) => `'${label}': ${words}`);

/** The function `says` as source text, since pages cannot import it. */
export const SAYS = `(texts, label, language) => (${answer})(texts, {${table}}[label], (${isEnglish})(language))`;
