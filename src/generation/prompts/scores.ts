// Reads a model's score from 0 to 100, also written as "85/100", "8 out of 10", 0.85 or "eighty-five".

const UNITS =
  'zero one two three four five six seven eight nine ten eleven twelve thirteen fourteen fifteen sixteen seventeen eighteen nineteen'.split(
    ' ',
  );
const TENS = 'twenty thirty forty fifty sixty seventy eighty ninety hundred'.split(' ');
const NAMES = /^(fit|icp|match|overall|relevance)*(score|fit|rating|match)$/;

/** The score from 0 to 100; undefined when there is no number. */
export function readScore(value: unknown): number | undefined {
  const said = String(value ?? '').toLowerCase();
  // "<0-100>" was copied from the question.
  if (/<|\b0\s*(-|–|to)\s*100\b/.test(said)) return undefined;
  const [, digits, max = '100'] = /(-?\d+(?:\.\d+)?)(?:\s*(?:\/|out of)\s*(\d+))?/.exec(said) ?? [];
  const number = digits === undefined ? inWords(said) : Number(digits);
  if (number === undefined) return undefined;
  const isShare = number > 0 && number < 1;
  const score = isShare ? 100 * number : (100 * number) / (Number(max) || 100);
  return Math.trunc(Math.min(100, Math.max(0, score)));
}

/** The score in an object, whatever the model calls the field. */
export function scoreIn(answer: Record<string, unknown>): number | undefined {
  // Small models may return the form without filling it in: "<one concise sentence>" with a number in it.
  if (Object.values(answer).some((value) => typeof value === 'string' && /^<.+>$/.test(value)))
    return undefined;
  const named = Object.entries(answer).find(([name]) =>
    NAMES.test(name.toLowerCase().replace(/[^a-z]/g, '')),
  );
  return readScore(answer.score ?? named?.[1]);
}

function inWords(text: string): number | undefined {
  const words = text.match(/[a-z]+/g) ?? [];
  const numbers = words.map((word) => {
    const tens = TENS.indexOf(word);
    return tens < 0 ? UNITS.indexOf(word) : 10 * (tens + 2);
  });
  return numbers.length > 0 && numbers.every((number) => number >= 0)
    ? numbers.reduce((sum, number) => sum + number)
    : undefined;
}
