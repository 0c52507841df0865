/** As many whole sentences from its beginning as fit; empty when not even the first one does. */
export function wholeSentences(text: string, limit: number): string {
  if (text.length <= limit) return text;
  let kept = '';
  for (const [sentence] of text.matchAll(/.*?[.!?]+["'”’)]*(?=\s|$)/gs)) {
    if ((kept + sentence).trim().length > limit) break;
    kept += sentence;
  }
  return kept.trim();
}
