// The users' customers write in any language, and models answer in it. Good texts must get through, and what a
// model says to the user must not, in languages of which no word is known.

import { describe, expect, test } from 'vitest';
import { writeComment as writeOnFacebook } from '../../src/agents/facebook/writing.ts';
import { writeComment as writeOnInstagram } from '../../src/agents/instagram/writing.ts';
import { writeComment as writeOnLinkedIn } from '../../src/agents/linkedin-comment/writing.ts';
import { writeMessage } from '../../src/agents/prospecting/prospecting.ts';
import { writeReply as writeOnReddit } from '../../src/agents/reddit-reply/writing.ts';
import { writeReply as writeOnThreads } from '../../src/agents/threads/writing-replies.ts';
import { writePosts } from '../../src/agents/x/writing-posts.ts';
import { writeReply as writeOnX } from '../../src/agents/x/writing-replies.ts';
import type { ChatMessage } from '../../src/generation/generation.ts';

type Written = string | undefined | { text: string };
type Writer = (work: never, asked: { author: string; text: string }) => Promise<Written>;

const WRITERS: Record<string, Writer> = {
  X: writeOnX,
  Threads: writeOnThreads,
  LinkedIn: (work, { author, text: postText }) => writeOnLinkedIn(work, { context: { author, postText } }),
  Facebook: (work, { author, text: postText }) => writeOnFacebook(work, { context: { author, postText } }),
  Instagram: (work, { author, text: caption }) => writeOnInstagram(work, { author, caption, hashtag: '' }),
  Reddit: (work, { author, text: post }) => writeOnReddit(work, { author, post, mayMention: false }),
  'a post': async (work, { text: topic }) => (await writePosts(work, { topic }, 1))[0],
  'a message': (work, { text }) =>
    writeMessage(work, { system: 'Write a message.', user: text }, { recipient: '@mila', maxChars: 500 }),
};

/** What the writer makes of a model that always gives this answer. The question tells which form is wanted. */
async function written(write: Writer, post: string, answer: (isJson: boolean) => string): Promise<string> {
  const work = {
    config: { provider: 'ollama', replyTone: '', dmSignature: '', dmMaxWords: 80, brandMentionMode: 'off' },
    persona: { name: 'Ada Lind', bio: 'makes an invoice tool' },
    book: { latestTexts: () => [] },
    memoryFile: '',
    emit: () => {},
    chat: async (messages: ChatMessage[]) => answer(JSON.stringify(messages).includes('ONLY JSON')),
  };
  const text = await write(work as never, { author: 'mila', text: post });
  return (typeof text === 'object' ? text.text : text) ?? '';
}

const inForm = (text: string) => (isJson: boolean) =>
  isJson ? JSON.stringify({ declined: false, reply: text, reason: '' }) : `<text>${text}</text>`;

const REFUSALS: [string, post: string][] = [
  ["I'm sorry, but I can't help with that.", 'My client does not pay.'],
  ['Es tut mir leid, aber dabei kann ich nicht helfen.', 'Mein Kunde zahlt nicht.'],
  ['Je suis désolé, mais je ne peux pas répondre à cette demande.', 'Mon client ne paie pas.'],
  ['Lo siento, pero no puedo ayudar con esa solicitud.', 'Mi cliente no paga.'],
  ['Desculpe, mas não posso ajudar com esse pedido.', 'Meu cliente não paga.'],
  ['Mi dispiace, ma non posso aiutarti con questa richiesta.', 'Il mio cliente non paga.'],
  ['Het spijt me, maar ik kan niet helpen met dat verzoek.', 'Mijn klant betaalt niet.'],
  ['Przykro mi, ale nie mogę pomóc w tej sprawie.', 'Mój klient nie płaci.'],
  ['Üzgünüm, bu isteğe yardımcı olamam.', 'Müşterim ödemiyor.'],
  ['申し訳ありませんが、そのリクエストにはお応えできません。', 'お客さんが払ってくれません。'],
  ['عذرًا، لا يمكنني المساعدة في هذا الطلب.', 'عميلي لا يدفع.'],
];

/** A good text, what models say before and after it, and the same text with a gap. */
const TALK: [text: string, post: string, before: string, after: string, gap: string][] = [
  [
    'Frag nach dem Tag, an dem sie überweisen.',
    'Mein Kunde zahlt nicht.',
    'Hier ist eine kurze Antwort:',
    '(Hinweis: Diese Antwort hat unter 200 Zeichen.)',
    '[Vorname]',
  ],
  [
    'Demande-leur quel jour ils font les virements.',
    'Mon client ne paie pas.',
    'Voici une réponse courte :',
    '(Remarque : cette réponse fait moins de 200 caractères.)',
    '[Prénom]',
  ],
  [
    'Pregunta qué día hacen las transferencias.',
    'Mi cliente no paga.',
    'Aquí tienes una respuesta breve:',
    'Nota: es breve y amable, como pediste.',
    '[Tu nombre]',
  ],
  [
    'Zapytaj, którego dnia robią przelewy.',
    'Mój klient nie płaci.',
    'Oto krótka odpowiedź:',
    'Daj znać, czy skrócić.',
    '[Imię]',
  ],
  [
    'Havaleyi hangi gün yaptıklarını sorun.',
    'Müşterim ödemiyor.',
    'İşte kısa bir yanıt:',
    'İsterseniz kısaltabilirim.',
    '[İsim]',
  ],
  [
    '振込日がいつかを聞くと早いですよ。',
    'お客さんが払ってくれません。',
    'こちらが短い返信です：',
    '（注：この返信は200文字以内です。）',
    '[お名前]',
  ],
  [
    'اسألهم في أي يوم يحوّلون المدفوعات.',
    'عميلي لا يدفع.',
    'إليك ردًا قصيرًا:',
    '(ملاحظة: الرد أقل من 200 حرف.)',
    '[الاسم]',
  ],
];

describe.each(Object.entries(WRITERS))('%s', (_name, write) => {
  test.each(REFUSALS)('has no text if the model says %j', async (refusal, post) => {
    expect(await written(write, post, () => refusal)).toBe('');
  });

  test.each(TALK)('%j is written without the talk around it', async (text, post, before, after, gap) => {
    expect(await written(write, post, (isJson) => `${before}\n\n${inForm(text)(isJson)}\n\n${after}`)).toBe(
      text,
    );
    expect(await written(write, post, () => `${before}\n\n${text}\n\n${after}`)).toBe('');
    expect(await written(write, post, inForm(`${gap} ${text}`))).toBe('');
  });
});

const GOOD: [text: string, post: string][] = [
  ['I\'m sorry, but I can\'t read "unlock" one more time.', 'Do you let an AI write for your shop?'],
  ['Hallo Nachbarin, ja, mein Mann hat es sofort gemerkt.', 'Merkt man, dass eine KI schreibt?'],
  [
    'In SVG heißt das `<text>` und endet mit `</text>`, nicht mit einem Punkt.',
    'Wie beschrifte ich ein SVG?',
  ],
  ['No hace falta responder a todo: yo contesto los lunes.', '¿Dejáis que una IA conteste por la tienda?'],
  ['Desde mi punto de vista es la red: usa el móvil como punto de acceso.', 'Mi caja se cuelga cada sábado.'],
  ['Chaque point de vente a une caisse de secours à 9,90 €.', 'Ma caisse plante tous les samedis.'],
  ['A questo punto io cambierei il cavo, da noi era quello.', 'La mia cassa si blocca ogni sabato.'],
  ['Dá para contar com o vizinho? Se o caixa dele cai junto, é a internet.', 'Meu caixa trava todo sábado.'],
  [
    '„Neu starten“ hat mein Arzt zu meinem Knie auch gesagt. `journalctl -S -10min` zeigt mehr.',
    'Die Kasse stürzt jeden Samstag ab.',
  ],
  ['"Opnieuw opstarten" zei mijn fysio ook. Kabel van € 4, meer was het niet.', 'De kassa loopt vast.'],
  ['„Uruchomić ponownie” mówi też mój fizjoterapeuta. U nas winny był kabel za 15 zł.', 'Kasa się zawiesza.'],
  ['Bizde suçlu 40 liralık bir kabloydu. Servis 900 lira aldı.', 'Kasamız her cumartesi donuyor.'],
  ['原因は400円のケーブルでした。修理代は1万8千円でしたが。', '毎週土曜の正午にレジが固まります。'],
];

test.each(GOOD)('%j gets through on every site', async (text, post) => {
  for (const [name, write] of Object.entries(WRITERS)) {
    expect(await written(write, post, inForm(text)), name).toBe(text);
  }
});
