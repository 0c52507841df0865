/*
 * Checks how readWish() sorts the text of an answer: 'clear' for a request to get no more e-mails,
 * 'mentioned' if such words occur without being a clear request, and 'none' otherwise. Two lists
 * of short sentences in many languages cover what must be clear and what must not. The last table
 * gives whole e-mails with signatures, quotes and invisible marks, and expects one exact result
 * for each.
 */
import { expect, test } from 'vitest';
import { readWish } from '../../../src/email/inbox/opt-out.ts';

const WISHES = `
unsubscribe
  "Unsubscribe".
UNSUBSCRIBE ME!!
unsubscribe please
Stop, thanks
please   remove me
opt out
Please stop emailing me.
Please do not contact me again.
Don’t email me
Kindly remove me from your mailing list
take me off your list
I asked you to stop\u0020
 messaging me
Not interested. Please don't write to me again.
please do not send me any more emails
Please stop sending me emails
Never email me again!
I don't want to receive these emails.
Stop these emails
Leave me alone.
Please refrain from contacting me again.
Kindly remove me
No thanks. Please don't follow up.
unsub
Remove my email from your database
Bitte nicht mehr schreiben
Kein Interesse, bitte nicht mehr melden.
Ich widerspreche der Nutzung meiner Daten.
Proszę więcej do mnie nie pisać
Nie życzę sobie takich maili
Abmelden bitte
Bitte schicken Sie mir keine E-Mails mehr.
Bitte kontaktieren Sie mich nicht mehr.
Nehmen Sie mich bitte aus dem Verteiler.
Bitte aus Ihrem Verteiler löschen
Désabonnez-moi, merci
Merci de me désinscrire
Je ne souhaite plus recevoir vos mails
Veuillez me retirer de votre liste
BAJA
Por favor, denme de baja
No me escriban más
No quiero recibir más correos
Elimíneme de su lista
Remova-me da sua lista
Não quero receber mais emails
Descadastrar
Cancellatemi dalla lista
Non scrivetemi più
Non desidero più ricevere le vostre mail
Afmelden aub
Haal mij van de lijst
Graag geen mails meer
Avregistrera mig
Ta bort mig från listan
Kontakta mig inte igen
Meld meg av
Slet mig fra listen
Poista minut listalta
En halua enää saada viestejä
Proszę usunąć mnie z listy
Proszę nie pisać do mnie więcej
Wypisz mnie
Odhlaste mě prosím z odběru
Už mi nepište
Neposielajte mi ďalšie maily
Kérem, töröljön a listáról
Ne írjon nekem többet
Vă rog dezabonați-mă
Nu îmi mai trimiteți mesaje
Odjavite me s liste
Отпишете ме от списъка
Отпишите меня, пожалуйста
Удалите меня из рассылки
Больше не пишите мне
Більше не пишіть мені
Διαγραφή
Μη μου ξαναστείλετε
Lütfen beni listenizden çıkarın
Bana bir daha e-posta göndermeyin
נא להסיר אותי מהרשימה
אל תשלחו לי יותר מיילים
إلغاء
إلغاء الاشتراك
توقفوا
لا ترسل لي المزيد
कृपया मुझे ईमेल न भेजें
Đừng gửi email cho tôi nữa
Hapus saya dari daftar
Jangan hubungi saya lagi
请不要再给我发邮件
退订
請將我從名單中移除
取消訂閱
配信停止
今後のメールは不要です。
メールを送らないでください
수신거부
더 이상 메일을 보내지 마세요
ยกเลิกรับข่าวสาร
กรุณาอย่าส่งอีเมลมาอีก`.split(/\n(?! )/);

// The text starts with a line break, so the first piece of the split is empty and is skipped. %j
// shows quotes and line breaks in the name of the test.
test.each(WISHES.slice(1))('%j asks for no more e-mails', (text) => {
  // Each wish stands between a greeting and a name, for example "Hi,", "opt out", an empty line
  // and "Bob". It has to be found although it is not the whole e-mail.
  expect(readWish(`Hi,\n${text}\n\nBob`)).toBe('clear');
});

/**
 * These sentences share words with the wishes but ask for something else: a stop for buses, a
 * stain to remove, a list with prices. A pattern that looks for single words would fail here. When
 * a pattern is widened for a new wish, a similar harmless sentence belongs in this list.
 */
const ANSWERS = `
Thanks, not interested
We stop by the shop on Monday.
How do I remove the stain?
Is there a way for my customers to unsubscribe from the newsletter?
Please contact me next week.
Please don't contact me on my private number.
I don't get your emails, please send it again.
The bus stop is around the corner, please do not be late.
Can it stop sending reminders once they have paid?
I would like to unsubscribe from my current tool and use yours.
Ich habe Ihre E-Mail nicht bekommen, bitte noch einmal senden.
Keine Sorge, melden Sie sich gern bei mir.
Von der Liste nehmen wir drei Stück.
Je reçois vos mails avec plaisir, contactez-moi lundi.
No me ha llegado el precio, escríbame por favor.
Non ho ricevuto il listino, scrivetemi pure.
Kunt u mij een offerte mailen?
Можете написать мне завтра?
请给我发邮件介绍一下价格
メールで資料を送ってください
메일로 자료를 보내 주세요
أرسل لي المزيد من المعلومات`;

// Here every line is a case of its own, as there are no wrapped sentences. The first piece is
// empty again.
test.each(ANSWERS.split('\n').slice(1))('%j does not', (text) => {
  // Leaves open whether the result is 'mentioned' or 'none', because a sentence about
  // unsubscribing may well count as a mention. The table below checks that difference.
  expect(readWish(text)).not.toBe('clear');
});

/** Answers as people really write them. */
test.each<[string, string]>([
  ['clear', "Hi, I'd like to unsubscribe. Thanks, Karen"],
  ['clear', 'Not interested. Please remove my email.'],
  ['clear', 'Who gave you my address? Take me off this list immediately or I will report you.'],
  ['clear', "Please don't email me again.\n\nJohn Hartley\nHartley & Sons Ltd\n01632 960 112"],
  [
    'clear',
    'Unsubscribe\n\nEmma Clark\nClark Dental\n\nThis email is confidential. If you are not meant to read it, delete it.',
  ],
  [
    'clear',
    'On Tue, 2 Mar 2027 at 10:01, Ada <ada@shop.example>\nwrote:\n> Hi Bob\n> Ada\n\nPlease remove me from your mailing list.',
  ],
  [
    'clear',
    'Woher haben Sie meine Adresse? Löschen Sie umgehend alle meine Daten und unterlassen Sie weitere Werbung.',
  ],
  ['clear', 'Bitte löschen Sie meine Daten.'],
  ['clear', 'Bitte aus dem Verteiler nehmen.'],
  ['clear', "Merci de ne plus m'envoyer de mails"],
  // Right-to-left mails have invisible marks around names and addresses.
  [
    'clear',
    'הסר\n\n\u202bבתאריך יום א׳, 3 בינו׳ 2027 ב-10:00 מאת \u202aAda\u202c\u200f <\u202aada@shop.example\u202c\u200f>:\u202c\n\n> להסרה השיבו "הסר"',
  ],
  [
    'clear',
    'إلغاء\n\nفي الأحد، ٣ يناير ٢٠٢٧ في ١٠:٠٠ ص تمت كتابة ما يلي بواسطة \u202aAda\u202c\u200f <\u202aada@shop.example\u202c\u200f>:\u202c\n\nمرحبا بوب، كم دراجة تصلحون في الأسبوع؟',
  ],
  ['clear', 'Proszę mnie usunąć z listy'],
  ['clear', 'İlgilenmiyorum, bir daha mail atmayın.'],
  ['mentioned', "No more emails back and forth, let's just book a call. Tuesday 10am?"],
  ['none', "Please don't contact us by phone, e-mail is best. And yes, we are interested."],
  ['mentioned', 'Sounds great, call me on Monday!\n\nJenny Wu\nOwner, Wu Ceramics\nUnsubscribe'],
  ['mentioned', 'Sounds great, call me on Monday!\n\nUnsubscribe'],
  [
    'none',
    "Most of our customers don't contact us by email, they use WhatsApp. Does your tool support that?",
  ],
  ['none', "We don't send emails to customers. Can you show me how it works?"],
  ['none', 'Could you remove my address from the mockup and send it again?'],
  ['none', 'Ich habe keine E-Mail mehr bekommen, können Sie das Angebot nochmal schicken?'],
  ['none', 'Ik heb geen mail meer gekregen, kunt u de offerte nog eens sturen?'],
  // Outlook leaves out the addresses of people whom it knows.
  [
    'none',
    'Ja gerne!\n\nVon: Ada Müller\nGesendet: Dienstag, 5. Januar 2027 10:00\nAn: Bo Weber\nBetreff: Räder\n\nAntworten Sie "Abmelden", dann schreibe ich nicht mehr.',
  ],
  [
    'none',
    'On Tue, 2 Mar 2027, Ada <ada@shop.example> wrote:\n> just reply "unsubscribe"\n\nWhat would 200 cost?',
  ],
])('%s: %j', (expected, text) => expect(readWish(text)).toBe(expected));
