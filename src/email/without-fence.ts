/** Some models wrap whatever they return in a block of code. */
export const withoutFence = (answer: string) =>
  answer
    .trim()
    .replace(/^```[^\n]*\n/, '')
    .replace(/```$/, '')
    .trim();
