import { expect, test } from 'vitest';
import { suggestMapping } from '../../../src/email/lists/csv-map.ts';
import { type ConsentColumns, isAboutConsent, refusalsIn } from '../../../src/email/lists/refusals.ts';
import { encoded, file, lists, toldOf } from './setup.ts';

const refusal = (header: string, cell: string) =>
  refusalsIn([header], { noEmails: isAboutConsent(header) ? [0] : [] })([cell])?.reason;

/** Headers and cells as common shops, newsletter tools and customer databases export them. */
test.each([
  ['Accepts Email Marketing', 'no', 'yes'],
  ['Accepts Marketing', 'FALSE', 'TRUE'],
  ['Unsubscribed from all email', 'true', 'false'],
  ['Opted out of email: Marketing Information', 'Yes', ''],
  ['HasOptedOutOfEmail', '1', '0'],
  ['Email Opt Out', 'true', 'false'],
  ['Do not allow Bulk Emails', 'Do Not Allow', 'Allow'],
  ['Do Not Contact', 'x', 'no'],
  ['Do Not Contact', 'asked us to stop in May', ''],
  ['Person - Marketing status', 'Unsubscribed', 'Subscribed'],
  ['Email Marketing Consent', 'UNSUBSCRIBED', 'NEVER_SUBSCRIBED'],
  ['Email subscriber status', 'Unsubscribed', 'Never subscribed'],
  ['Email status', 'Hard bounced', 'Verified'],
  ['Email Marketing Status', 'Cleaned', 'Non-Subscribed'],
  ['EMAIL_BLACKLISTED', '="1"', '="0"'],
  ['UNSUB_TIME', '2026-03-02 10:11:12', '0000-00-00 00:00:00'],
  ['Opt-out date', '2026-03-02T10:11:12.000Z', 'n/a'],
  ['Abgemeldet am', '02.03.2026 10:11', '-'],
  ['Opt-in status', 'No', 'Confirmed'],
  ['Consent status', 'Denied', 'Granted'],
  ['Newsletter-Einwilligung', 'Nein', 'Ja'],
  ['Einwilligung E-Mail', 'widerrufen', 'erteilt'],
  ['Werbesperre', 'WAHR', 'FALSCH'],
  // What spreadsheets in other languages make of TRUE and FALSE.
  ['Unsubscribed', 'VRAI', 'FAUX'],
  ['Unsubscribed', 'Sí', 'No'],
  ['Opted out', 'PRAWDA', 'FAŁSZ'],
  ['Accepts Marketing', 'ONWAAR', 'WAAR'],
  // Without a model that knows a word, it is no consent.
  ['Opt-in', 'refusé', 'Double opt-in'],
  ['Consent', 'revoked in 2025', '12 March 2025'],
  ['Unsubscribed', 'désinscrit', 'Active'],
])('in a column "%s", "%s" means that somebody wants no e-mails, but "%s" does not', (header, no, other) => {
  expect(refusal(header, no)).toContain(header);
  expect(refusal(header, other)).toBeUndefined();
  expect(suggestMapping(['Email', header], [['mila@pots.example', no]])).toMatchObject({
    email: 0,
    moreEmails: [],
    contactName: null,
    signals: [],
    noEmails: [1],
  });
});

test.each([
  ['Accepts SMS Marketing', 'no'],
  ['Do Not Call', 'yes'],
  ['Newsletter', 'nein'],
  ['Unsubscribe reason', 'no'],
  ['Do not contact until', '2026-03-02'],
  ['Customer status', 'Unsubscribed'],
  ['Subscription status', 'cancelled'],
  ['Marketing contact status', 'Non-marketing contact'],
  ['Photo consent', 'no'],
  ['Notes', 'unsubscribed'],
])('a column "%s" with "%s" does not speak of e-mails to somebody', (header, cell) => {
  expect(refusal(header, cell)).toBeUndefined();
});

test.each<[header: string, columns: ConsentColumns, no: string, yes: string]>([
  ['Subscribed', { noEmails: [0] }, 'no', 'yes'],
  ['Abonné', { noEmails: [], wantsEmails: [0] }, 'non', 'oui'],
  ['Stopp', { noEmails: [0] }, 'ja', 'nein'],
])('a column "%s" that the user has chosen is read as it is meant', (header, columns, no, yes) => {
  const isRefused = refusalsIn([header], columns);
  expect([no, yes, ''].map((cell) => isRefused([cell]) !== undefined)).toEqual([true, false, false]);
});

test('an import keeps out people who want no e-mails, even if only one of their rows says so', async () => {
  const { ask, pick, db } = lists();
  const people = `Do not contact,Email,Opt-in email
,mila@pots.example,
yes,Mila@pots.example,
no,bo@pots.example,bo@gmail.com`;
  const { chosen } = await pick(file('shop.csv', people));
  expect(await ask('email-csv-validate', chosen)).toMatchObject({
    importable: 1,
    refused: 2,
    refusedIn: ['Do not contact'],
  });
  const answer = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign: {} });
  const { rows } = db.listRowsPage((answer as { campaignId: string }).campaignId);
  expect(rows.map(({ status, failReason, contactName }) => [status, failReason, contactName])).toEqual([
    ['suppressed', 'Your list says not to email them (Do not contact: yes)', null],
    ['suppressed', 'Your list says not to email them (Do not contact: yes)', null],
    ['pending', null, null],
  ]);
});

const sorted = (noEmails: string[], emailsAllowed: string[] = []) => ({ noEmails, emailsAllowed });

/** Each list marks its second person, and only that one. */
const LISTS: [encoding: string, list: string, answers: Record<string, unknown>][] = [
  [
    'windows-1252',
    `Agence;Gérant;Courriel;Ne pas contacter;Désinscription email le
Atelier Nord;Manon Petit;one@a.example;;
Atelier Sud;Lucas Roux;two@b.example;x;12/03/2025`,
    {
      Agence: 'company',
      Gérant: 'person',
      'Ne pas contacter': sorted(['x']),
      'Désinscription email le': sorted(['(dates)']),
    },
  ],
  [
    'windows-1250',
    `Nazwa firmy;Osoba kontaktowa;Adres e-mail;Rezygnacja;Zgoda marketingowa
Łódź Rowery;Łukasz Wiśniewski;one@a.example;FAŁSZ;TAK
Kraków Koła;Zofia Żak;two@b.example;PRAWDA;TAK`,
    {
      'Osoba kontaktowa': 'person',
      Rezygnacja: sorted(['prawda'], ['fałsz']),
      'Zgoda marketingowa': sorted([], ['tak']),
    },
  ],
  [
    'utf-8',
    `Nome,Azienda,Indirizzo email,Stato
Marta Rossi,Forno,one@a.example,Non iscritto
Luca Neri,Bar,two@b.example,Disiscritto`,
    { Stato: sorted(['"Disiscritto"'], ['"Non iscritto"']) },
  ],
  [
    'utf-8',
    `Name,Company,Email,Email status,Opt-in
Zoé Petit,Forge,one@a.example,abonné,accepté
Luc Roux,Bar,two@b.example,désabonné,accepté`,
    { 'Email status': sorted(['désabonné'], ['abonné']), 'Opt-in': sorted([], ['accepté']) },
  ],
  [
    'windows-1254',
    `Şirket;Yetkili;E-posta;E-posta izni
Işık Berber;Ayşe Yılmaz;one@a.example;Evet
Güneş Kuaför;Özgür Çelik;two@b.example;Hayır`,
    { Yetkili: 'person', 'E-posta izni': sorted(['hayır'], ['evet']) },
  ],
  [
    'shift_jis',
    `会社名,担当者名,メールアドレス,備考,配信停止
（株）青空自転車,佐藤 健,one@a.example,、電話は午後,
髙橋食堂,高橋 花子,two@b.example,２０２５年に購入,〇`,
    { 担当者名: 'person', 備考: 'notes', 配信停止: sorted(['〇']) },
  ],
  [
    'windows-1256',
    `الشركة;الاسم;البريد الإلكتروني;ألغى الاشتراك
متجر الدراجات;محمد علي;one@a.example;لا
مقهى النخيل;فاطمة الزهراء;two@b.example;نعم`,
    { الشركة: 'company', الاسم: 'person', 'ألغى الاشتراك': sorted(['نعم'], ['لا']) },
  ],
];

test.each(LISTS)(
  'a list in %s is read whole, and leaves out exactly whom it marks',
  async (encoding, list, answers) => {
    const { ask, pick, db, chat } = lists();
    chat.mockImplementation(toldOf(answers));
    const bytes = encoding === 'utf-8' ? list : encoded(list, encoding);
    const { chosen } = await pick(file('clients.csv', bytes));
    expect(await ask('email-csv-validate', chosen)).toMatchObject({ importable: 1, refused: 1 });
    const answer = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign: {} });
    const { rows } = db.listRowsPage((answer as { campaignId: string }).campaignId);
    expect(rows).toMatchObject([
      { status: 'pending', contactEmail: 'one@a.example' },
      { status: 'suppressed', contactEmail: 'two@b.example' },
    ]);
    const [, ...people] = list.split('\n').map((line) => line.split(/[;,]/));
    for (const [index, { company, contactName }] of rows.entries()) {
      expect(people[index]).toEqual(expect.arrayContaining([company, contactName]));
    }
  },
);

test('a model that does not answer keeps nobody from importing, and the list remembers that it is to be asked', async () => {
  const { ask, pick, db, chat } = lists();
  chat.mockRejectedValue(new Error('connect ECONNREFUSED'));
  const { chosen, unasked } = await pick(file('clients.csv', 'Nom,Courriel,Client\nZoé,zoe@a.example,oui'));
  expect(unasked).toBe('connect ECONNREFUSED');
  expect(await ask('email-csv-validate', chosen)).toMatchObject({ importable: 1, refused: 0 });
  const answer = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign: {} });
  const { campaignId } = answer as { campaignId: string };
  expect(db.getCampaign(campaignId)?.listMeta).toMatchObject({
    unreadHeaders: ['Nom', 'Courriel', 'Client'],
  });
});

test('the user is asked about a column that the model does not explain, if it may mark people', async () => {
  const { ask, pick, db, chat } = lists();
  const people =
    'Name,Email,Phone,Street,Abo\nZoé,zoe@a.example,030 123456,Kai 120,nein\nBo,bo@a.example,030 654321,Ufer 240,ja';
  for (const answer of ['{"7": "other"}', JSON.stringify({ 1: sorted([]), 3: sorted([]) })]) {
    chat.mockResolvedValue(answer);
    const { chosen, unclear, unasked } = await pick(file('clients.csv', people));
    expect([unclear, unasked]).toEqual([[4], undefined]);
    const mapping = { ...chosen.mapping, wantsEmails: [4] };
    expect(await ask('email-csv-validate', { ...chosen, mapping })).toMatchObject({ refusedIn: ['Abo'] });
    const imported = await ask('email-csv-import', { agentId: 'a', ...chosen, campaign: {} });
    const { campaignId } = imported as { campaignId: string };
    expect(db.getCampaign(campaignId)?.listMeta?.unreadHeaders).toBeUndefined();
    expect(db.listRowFunnel(campaignId).byStatus).toEqual({ pending: 2 });
  }
});
