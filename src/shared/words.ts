// Long lists of names, written as lines of text. The compiler still knows each name.

export type Words<Line extends string> = Line extends `${infer First} ${infer Others}`
  ? First | Words<Others>
  : Line;

export const words = <const Line extends string>(lines: readonly Line[]): Words<Line>[] =>
  lines.flatMap((line) => line.split(' ') as Words<Line>[]);
