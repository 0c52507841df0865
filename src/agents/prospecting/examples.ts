// Examples of a good first message, for users who have written none. Their products are unlike those of any
// user, so a detail that the model copies into a draft is noticed at once.

const EXAMPLES = [
  `Hey Jonas

nine takes for one intro, and the fridge hums again in the tenth because nobody unplugs it. i build a small thing that takes a steady noise out of a recording and leaves the voice alone. is the fridge the worst of it, or just the loudest?`,
  `a whole saturday gone on renaming scanned recipes sounds like the reason people give up at the letter c. what i work on reads the handwriting and files each card by dish, so nobody names anything. now i wonder what you do with the notes in the margins`,
];

export function shapeExamples(maxWords: number): string {
  const messages = EXAMPLES.map(
    (text, index) => `Example ${'AB'[index]} (${text.split(/\s+/).length} words):\n${text}`,
  );
  return `
SHAPE REFERENCES, for other products by other senders. Copy their length, their rhythm and how direct they are; the lower case is their senders' own. Never reuse their words, their details or how they begin.

${messages.join('\n\n')}

Both land under ${maxWords} words in ONE or TWO short paragraphs. Four paragraphs are wrong. "that X hit different" and "most people just ship and hope" are worn-out openings, and wrong as well.
`;
}
