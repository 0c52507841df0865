// Rules of mail servers and of the law for every e-mail, used by the code that sends and by the pages.

import type { EmailAccount } from './requests/requests.ts';

/** Syntax of an e-mail address such as "tom.o'neill@acme.ie", in upper or lower case. */
export const EMAIL_SYNTAX =
  /^(?:[a-z\d._%+-]|(?<=[a-z])'(?=[a-z]))+@[a-z\d.-]+\.(?:[a-z]{2,}|xn--[a-z\d-]+)$/i;

export const DEFAULT_UNSUBSCRIBE_LINE =
  'If you\'d rather not hear from me, just reply "unsubscribe" and I won\'t email you again.';

/** Beginnings of words that mean "reply" or "no more". Some languages put no space before them. */
const REPLY =
  /(?<!\p{L})(?:reply|respond|antwort|antwoord|r[ée]pon[ds]|respuesta|rispo[ns]|svar|odpow|odpis|odpov|vastaa|yanıt|cevap|ответ|відпов|απάντ|απαντ|(?:ال)?رد|أجب|ל?השי?ב|ל?הגי?ב|ב?מייל חוזר)|返信|回信|回[复覆]|회신|답장/iu;
const NO_MORE =
  /(?<!\p{L})(?:unsubscribe|stop|opt[ -]out|remove|abmeld|abbestell|austrag|kein|nicht mehr|d[ée]sabonn|d[ée]sinscri|ne plus|plus de|baja|no más|cancel|disiscri|non (?:più|ricevere)|afmeld|uitschrijv|geen|não|remov|avregistr|avsluta|avmeld|afmeld|inga fler|wypis|nie chc|odhl[áa]s|peruuta|iptal|isteme|istemi|отпис|больше не|не хо|відпис|διαγραφ|διέγρ|إلغاء|توقف|لا (?:ترغب|تريد)|ל?הסי?ר)|停止|不要|不再|不想|解除|退[订訂]|수신 ?거부|중단|원하지/iu;

/**
 * Whether a text tells people how to unsubscribe by replying. Only replies are processed here, so a link
 * would do nothing.
 */
export const tellsHowToUnsubscribe = (text: string): boolean => REPLY.test(text) && NO_MORE.test(text);

/** The footer that is added to every e-mail of a mailbox, without the empty line above it. */
export function emailFooter(mailbox: { signature?: string; address: string; unsubscribe?: string }): string {
  const { signature = '', address, unsubscribe = '' } = mailbox;
  const unsubscribeLine = tellsHowToUnsubscribe(unsubscribe) ? unsubscribe.trim() : DEFAULT_UNSUBSCRIBE_LINE;
  return [signature.trim(), address.trim(), unsubscribeLine].filter(Boolean).join('\n');
}

/** Whether mail servers use TLS from the start on this port; undefined when the port does not tell. */
export function tlsOfPort(port: number): boolean | undefined {
  if (port === 465) return true;
  return [25, 587, 2525, 8025].includes(port) ? false : undefined;
}

/** The mailbox folders in which to look for answers. Empty: all folders that receive mail. */
export function chosenFolders(account?: Pick<EmailAccount, 'inbox_folders_json'>): string[] {
  try {
    const folders = JSON.parse(account?.inbox_folders_json || '[]');
    return Array.isArray(folders) ? folders.map(String) : [];
  } catch {
    return [];
  }
}
