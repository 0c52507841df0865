// Tells a mail that a program wrote by itself, and until when somebody is away.

import { DAY } from '../../shared/shared.ts';
import { authoredText } from './authored-text.ts';
import { type InboundMessage, norm } from './message.ts';

const SUBJECTS = [
  /\bout of (?:the )?office\b|\bautomatic reply\b|\bauto.?reply\b|\baway from (?:the )?office\b/i,
  // Most programs mark such a mail in its headers as well; these are for those that don't.
  /abwesenheits(?:notiz|assistent|meldung)|automatische (?:antwort|reactie)|automatisch antwoord|nicht im büro/i,
  /réponse automatique|absen(?:ce|te?) du bureau|respuesta automática|fuera de la oficina/i,
  /resposta automática|fora do escritório|risposta automatica|fuori (?:sede|ufficio)/i,
  /automati(?:skt|sk) svar|\bautosvar\b|automaattinen vastaus|automatyczna odpowied|odpowiedź automatyczna/i,
  /automatick[áa] odpove[ďd]|automatikus válasz|răspuns automat|otomatik yanıt|αυτόματη απάντηση/i,
  /автоматический ответ|автоответ|автоматична відповідь|автоматичен отговор|מענה אוטומטי|תשובה אוטומטית/i,
  /رد تلقائي|الرد التلقائي|پاسخ خودکار|自动(?:回复|答复)|自動(?:回覆|返信|応答)|자동 ?(?:회신|응답)|ตอบกลับอัตโนมัติ|trả lời tự động|balasan otomatis/i,
];

export function isAutomatic({ autoSubmitted, precedence, subject }: InboundMessage): boolean {
  return (
    !['', 'no'].includes(norm(autoSubmitted)) ||
    ['bulk', 'list', 'junk'].includes(norm(precedence)) ||
    SUBJECTS.some((pattern) => pattern.test(subject))
  );
}

/**
 * The day after the return that a text announces; null without one that lies ahead. Only dates such as
 * 2031-04-02 count: all others mean different days in different countries.
 */
export function returnAfter(text: string, now: number | Date = Date.now()): string | null {
  const date = /\b(?:return|returning|back|until)\s+(?:on\s+)?(\d{4}-\d{2}-\d{2})\b/i.exec(
    authoredText(text),
  )?.[1];
  const midnight = Date.parse(`${date}T00:00:00.000Z`);
  if (!(midnight > Number(now)) || new Date(midnight).toISOString().slice(0, 10) !== date) return null;
  return new Date(midnight + DAY).toISOString();
}
