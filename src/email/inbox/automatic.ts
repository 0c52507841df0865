// Recognises mail that was written automatically.

import { authoredText } from './authored-text.ts';
import { type InboundMessage, norm } from './message.ts';

const SUBJECTS = [
  /\bout of (?:the )?office\b|\bautomatic reply\b|\bauto.?reply\b|\baway from (?:the )?office\b/i,
  // Most automatic mail is also marked in its headers. These phrases are for the rest.
  /abwesenheits(?:notiz|assistent|meldung)|automatische (?:antwort|reactie)|automatisch antwoord|nicht im büro/i,
  /réponse automatique|absen(?:ce|te?) du bureau|respuesta automática|fuera de la oficina/i,
  /resposta automática|fora do escritório|risposta automatica|fuori (?:sede|ufficio)/i,
  /automati(?:skt|sk) svar|\bautosvar\b|automaattinen vastaus|automatyczna odpowied|odpowiedź automatyczna/i,
  /automatick[áa] odpove[ďd]|automatikus válasz|răspuns automat|otomatik yanıt|αυτόματη απάντηση/i,
  /автоматический ответ|автоответ|автоматична відповідь|автоматичен отговор|מענה אוטומטי|תשובה אוטומטית/i,
  /رد تلقائي|الرد التلقائي|پاسخ خودکار|自动(?:回复|答复)|自動(?:回覆|返信|応答)|자동 ?(?:회신|응답)|ตอบกลับอัตโนมัติ|trả lời tự động|balasan otomatis/i,
];

/** A help desk's ticket number: "[Ticket#4711]", "[Case 12-345]". */
const TICKET =
  /\[[^\]]{0,20}(?:#|\b(?:ticket|case|request|vorgang|anfrage|dossier|caso|zaak)\b)[^\]]{0,12}\d[^\]]{0,20}\]/i;

/** Phrases that only automatic texts contain. */
const SAYS_SO = [
  /\b(?:this is an|an) auto(?:mated|matic)(?:ally generated)? (?:e-?mail|message|response|reply|acknowledge?ment)/i,
  /\b(?:automatically generated|do not reply to this (?:e-?mail|message))/i,
  /automatisch (?:generiert|erstellt|erzeugt|versendet|gegenereerd|verzonden)|automatische (?:e-?mail|nachricht)/i,
  /(?:message|e-?mail|réponse) (?:généré\w* )?automatique|ne pas répondre à ce/i,
  /(?:mensaje|correo|mensagem|e-?mail) (?:generado |gerad[ao] )?autom[áa]tic|no responda a este|não responda a est/i,
  /(?:messaggio|e-?mail) (?:generat[oa] )?automatic|non rispondere a quest|wygenerowan\p{L}* automatycznie/iu,
];

/**
 * Whether the mail is marked as automatic. The text alone does not prove that, since people also answer
 * through help desks.
 */
export const isMarkedAutomatic = ({ autoSubmitted, precedence, subject }: InboundMessage): boolean =>
  !['', 'no'].includes(norm(autoSubmitted)) ||
  ['bulk', 'list', 'junk', 'auto_reply'].includes(norm(precedence)) ||
  SUBJECTS.some((pattern) => pattern.test(subject));

export const isAutomatic = (message: InboundMessage): boolean =>
  isMarkedAutomatic(message) || TICKET.test(message.subject) || saysSo(authoredText(message.text));

const saysSo = (text: string) => SAYS_SO.some((pattern) => pattern.test(text));
