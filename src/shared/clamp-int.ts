/** The number at the beginning of a value, or the fallback if there is none, kept within the limits. */
export function clampInt(value: unknown, fallback: number, min: number, max: number): number {
  const number = Number.parseInt(String(value), 10);
  return Math.min(Math.max(Number.isNaN(number) ? fallback : number, min), max);
}
