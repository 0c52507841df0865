// A thread of forty people on the stand-in of Reddit, and what the model makes of each: whom it takes on, and what the
// agent writes to them.

import type { ModelRequest } from '../../test/doubles/llm.ts';

/** Name, comment, how well they fit and why; and the message to those who do. */
type Row = [name: string, comment: string, score: number, why: string, message?: string];

const ROWS: Row[] = [
  [
    'gaffer_gus',
    'Seven months for two days of lighting a commercial. The agency said that the system of their client had eaten the purchase order number. Twice.',
    88,
    'Waited seven months, and was told about a lost order number twice.',
    'Hey, the second time a system eats the same order number, I would start to suspect the cook. I make Northwind, which tells freelancers which invoices are going to get stuck, and asks politely before it is month seven. What got them to pay in the end?',
  ],
  [
    'subtitle_sanna',
    '140 days. The film had its premiere, won something, and was on a plane when I watched it. Then they paid the subtitles.',
    90,
    'The film was on a plane before her invoice was paid.',
    'Watching your own unpaid subtitles at ten thousand metres is a scene I would not believe in a film. I make Northwind: it warns you which invoices will run late, so that the asking starts before the premiere. Do you write those reminders yourself?',
  ],
  [
    'fence_and_gate',
    'My record is a garden wall, five months. I drove past it every morning and it looked paid.',
    81,
    'Passed his own unpaid wall every morning for five months.',
    'Looking paid is the least that a wall can do for you. I make Northwind, which tells you which customers are going to be late, and asks them politely, so that you can look at the road again. Did you ever stop and ring?',
  ],
  [
    'two_desks_studio',
    'There are two of us. We take turns at writing the unpleasant mail, and we both say that it is the turn of the other one.',
    93,
    'Two people who put off the reminders between them.',
    'So nobody’s turn, most months? I make Northwind, which would be the third person at yours: it sees who is going to pay late, and writes the unpleasant mail in a pleasant way. Whose turn is it today?',
  ],
  [
    'lathe_lena',
    'Net 30, they say, and mean thirty working days from the moment when somebody finds the envelope.',
    79,
    'Her clients stretch thirty days as they like.',
    'Thirty working days from the finding of the envelope, they should print that on it. I build Northwind: it tells you which of them will be late this time, and asks before the envelope gets lost again. Do they all do it, or is it the same two every month?',
  ],
  [
    'grant_writer_gwen',
    'A foundation that gives money away for a living owed me mine for half a year.',
    85,
    'A foundation owed her money for half a year.',
    'A foundation, of all people. I make Northwind, which reminds clients of an invoice politely enough for those you want to work with again. Would you write for them again?',
  ],
  [
    'mixdown_mo',
    'I still have the master of an album from 2023. They have a rough mix and I have an unpaid invoice. We are both stubborn.',
    83,
    'Holds back a master until the invoice is paid.',
    'Since 2023, so by now the album could have had a comeback. Northwind, which I make, would not have helped with these two stubborn people, but it does tell you early who is about to become one. Did you ask for something up front after that?',
  ],
  [
    'locum_vet_lou',
    'Vets pay late too. The practice owed me for eleven night shifts and sent me a basket with dog biscuits.',
    76,
    'A practice owed her for eleven night shifts.',
    'Eleven nights, and the dog got paid first. I make Northwind: it shows you which practices will be late, and sends the reminder that nobody wants to write after a night shift. How many practices do you invoice in a month?',
  ],
  [
    'stairwell_sketches',
    'I add a small drawing of a snail to the second reminder. The third one has two snails. There has never been a fourth.',
    80,
    'Writes every reminder herself, with snails.',
    'I would pay before the second snail, out of respect for the first. I make Northwind, which tells you which clients will need one, so you could draw ahead. Has anybody ever asked to keep the snail?',
  ],
  [
    'cable_tidy_kim',
    'The client went quiet for ten weeks and then asked for a discount for prompt payment.',
    91,
    'A client asked for a prompt payment discount after ten weeks.',
    'Ten weeks, and then a discount for being quick. Did you give it to them? I make Northwind, which writes in week one, politely, so that nobody gets to feel generous in week ten.',
  ],
  [
    'paper_planes_pr',
    'Four people, nineteen open invoices. On Fridays I open the list, look at it, and close it again.',
    95,
    'Nineteen open invoices and a Friday ritual of not writing.',
    'What happens on the Friday when you leave it open? I build Northwind for studios of your size: it says which of the nineteen are going to be late, and asks those politely, so the list is for looking only. How old is the one at the top?',
  ],
  [
    'rootcanal_copy',
    'I write websites for dentists. They know all about reminders. They do not like getting them.',
    82,
    'Writes for dentists who do not like reminders.',
    'They send one twice a year and cannot stand one of yours, that is worth a line on their own website. I make Northwind, which asks for late money in a tone that even they might read to the end. Do you send yours by mail or by post?',
  ],
  [
    'harbour_hanne',
    'Ninety days is normal in shipping. I translate the contracts, so I have only myself to blame.',
    74,
    'Waits ninety days as a rule, and translates the contracts that say so.',
    'Translating your own ninety days must be a strange hour of work. Northwind, which I make, cannot shorten a contract, but it does tell you who will turn ninety into a hundred and twenty, and asks on day ninety-one. Does that happen often?',
  ],
  [
    'tempo_tantrum',
    'Wedding band. The couple was divorced before the second half arrived.',
    72,
    'Got the second half after the divorce.',
    'Then which of them paid? I make Northwind, which tells people who send their own invoices when one is going to be late, and asks before things change at the other end. Do you take the second half before the first dance now?',
  ],
  [
    'plain_type_pete',
    'Every time I think that a friendly call would do it, and every time I clean the kitchen in place of it.',
    89,
    'Cleans the kitchen in place of calling clients.',
    'By the third invoice that must be a very clean kitchen. I make Northwind, which asks late clients for you, politely and in writing, so nobody has to ring anybody. What is worse for you, the call itself or not knowing who picks up?',
  ],
  [
    'tiles_by_theo',
    'The architect says that the owner pays, and the owner says that the architect does. It is a nice bathroom.',
    77,
    'Architect and owner point at each other.',
    'And you are the only one of the three who cannot use it. I make Northwind, which reminds clients of open invoices before they have had time to find somebody to point at. Whose name did you put on the invoice?',
  ],
  [
    'index_card_ida',
    'I make indexes for books. Under L you find: late payment, see publisher.',
    86,
    'Waits for publishers so often that she jokes about it in indexes.',
    'And under P: publisher, see next quarter? I make Northwind, which tells you which of them will be late this time and sends the reminder. Do they at least pay all books of one season together?',
  ],
  [
    'drone_dorit',
    'Four months for forty seconds of a roof. I could have flown there and asked. I did, in fact.',
    84,
    'Went to a client in person after four months.',
    'I need to know whether you went there yourself or sent the drone. Northwind, which I make, does the asking from a distance, politely, and some months earlier.',
  ],
  [
    'quiet_carpentry',
    'I do not write reminders. I send a photo of my daughter in front of the empty fruit bowl. My wife says that this is not professional.',
    78,
    'Sends a photo in place of a reminder.',
    'It is more professional than "as per my last email". I make Northwind, which writes reminders for people who would rather not, without fruit. Does the bowl work on companies as well, or only on families?',
  ],
  [
    'night_bus_nils',
    'They paid after I moved my invoice from "kind regards" to "regards".',
    75,
    'Measures his reminders in regards.',
    'The missing "kind" is the strongest thing one can do in a letter. Northwind, which I make, tells you who is going to be late before you have to take back a word. How many reminders did it take to get from one to the other?',
  ],
  [
    'mural_marit',
    'A town owed me for a mural for eight months. It shows the mayor. He smiles.',
    87,
    'A town owed her for a mural for eight months.',
    'Eight months is long enough to paint a different expression. I make Northwind: it sees which clients will pay late, and asks them while everybody still smiles. Was it the town hall, or one person in it?',
  ],
  [
    'voice_of_vera',
    'I am the voice that says "your call is important to us" for a company that has not paid me since June.',
    94,
    'Is the hotline voice of a company that does not pay her.',
    'So when you call them about the money, you get yourself? I make Northwind, which asks late clients in writing, politely, and does not get put on hold. Have they answered at all since June?',
  ],
  [
    'bees_on_roofs',
    'Hotels want the honey on the first and pay on the last. Of some month.',
    68,
    'Sells to hotels that pay when they like.',
    'Honey keeps for three thousand years, but I would not tell the hotels. Northwind, which I make, tells you whose last of the month is going to slip, and reminds them politely. How many of them do you deliver to?',
  ],
  [
    'spreadsheet_sol',
    'I colour the cell orange after 30 days and red after 60. It is a very warm spreadsheet.',
    92,
    'Keeps a spreadsheet that is mostly orange and red.',
    'A warm spreadsheet is a sad thing to be good at. I make Northwind, which does the orange part for you: it says who will turn red, and writes to them before. Which cell has been red the longest?',
  ],
  [
    'captain_caption',
    'Our biggest client is the slowest one. We are three people, and we are all very polite to them.',
    93,
    'Three people who depend on their slowest client.',
    'Polite times three, and they still pay last. I make Northwind, which asks for late money in a way that leaves you the client. With your biggest one that is the whole point. How much of your year are they?',
  ],
  [
    'hinge_and_bracket',
    'Is there a country where this is better? I would move the workshop.',
    57,
    'Would move away because of late clients.',
    'If somebody names one, please tell me before you rent the van. Until then there is Northwind, which I make: it tells small workshops who is going to pay late, and asks them politely. Companies or private people, who is slower at yours?',
  ],
  [
    'greta_gets_it',
    'I only take half in advance since a yoga studio taught me to breathe.',
    64,
    'Takes half in advance since she waited for a yoga studio.',
    'An expensive breathing course. What about the second half, does that come by itself now? I ask because I make Northwind, which reminds clients of exactly that half.',
  ],
  [
    'letterpress_leo',
    'The invitation said "no gifts". The couple extended that to my invoice.',
    73,
    'A couple never paid for its invitations.',
    'Set in twelve point, I hope, so that they can read it again. I make Northwind, which tells you early which invoices are going that way, and asks while the couple is still in a good mood. Did the money ever come?',
  ],
  [
    'old_hand_olaf',
    'Thirty years, never waited longer than a week. Cash, or I take the door off again.',
    22,
    'Has solved it for himself, with doors.',
  ],
  [
    'collect_now_ltd',
    'This is what we do! Our collection service gets your money within 14 days, ask me how.',
    5,
    'Sells the same thing.',
  ],
  [
    'talent_tina',
    'If you are tired of this: I have three permanent positions open for designers, no invoices ever again.',
    8,
    'A recruiter, which is a listed disqualifier.',
  ],
  [
    'salaried_sid',
    'Reading this from my desk with a salary on the 28th of every month. You are all very brave.',
    18,
    'Is employed and sends no invoices.',
  ],
  [
    'first_gig_fay',
    'I have my first client next week. Should I be worried? This thread makes me feel worried.',
    51,
    'Has not sent an invoice yet.',
  ],
  [
    'counsel_cleo',
    'Lawyer here. Put the interest rate into the contract, name the day, and stop apologising.',
    24,
    'Gives advice, and is not waiting herself.',
  ],
  [
    'pun_intended_pat',
    'Longest wait? My ex. Never got the interest back either, and it was a joint account.',
    12,
    'A joke.',
  ],
  [
    'accounts_payable_al',
    'I am the one who does not pay you. It is never me, it is the payment run. The run is on Thursdays.',
    31,
    'Sits on the other side of the invoice.',
  ],
  [
    'prepaid_priya',
    'I switched to payment up front two years ago and have not thought about this since.',
    27,
    'Solved it with payment up front.',
  ],
  [
    'data_viz_dag',
    'Has anybody made a chart of this thread? The median so far is a little over four months.',
    35,
    'Is interested in the numbers alone.',
  ],
  [
    'cynical_cyd',
    'Work for people who need you next month as well. That is the whole secret of it.',
    33,
    'Gives advice and tells nothing of own invoices.',
  ],
  [
    'moved_on_max',
    'I became a beekeeper because of exactly this. The bees are also late, but they mean well.',
    29,
    'Gave up freelancing.',
  ],
];

export const UNPAID = `
## What is the longest you ever waited for an invoice to be paid?
r/freelance by words_by_wim, 9h ago, 412 points, Discussion

Mine turned one year old on Monday. I bought it a cupcake.

${ROWS.map(([name, comment], place) => `- ${name}, ${1 + (place % 8)}h ago, ${212 - 5 * place} points: ${comment}`).join('\n')}
`;

/** People whom Maya has answered elsewhere, by what they said there. */
const MET: Row[] = [
  [
    'saved_replies_sam',
    'after the first invoice or after the third',
    66,
    'Knows that an invoice is where customers decide whether they stay.',
    'Hey, we were both in that thread about churn. Since your question I wonder how many people leave because of the invoice, and how many because of the reminder. I make Northwind, which sees which invoices will be late and asks politely, so that it is at least not the reminder. First or third, which one is it at yours?',
  ],
  [
    'studio_lena',
    'friendly to the wrong person',
    94,
    'Her biggest client pays two months late, and she has run out of reminders.',
    'Hey, we met below your question about the client who pays 60 days late. Three years of being friendly to the wrong person is a lot of chocolate. I make Northwind, which tells you when one of your invoices is about to lie around again, and asks politely. Have you found out who runs the payments there?',
  ],
  [
    'words_by_wim',
    'charge the legal late fee',
    87,
    'Does not dare to charge a late fee.',
    'Hey, we were both in that thread about clients who pay two months late. Asking early ends fewer relationships than a fee does, I think, and so I make Northwind: it tells you who is going to be late, and asks them politely before it is about fees. Have you ever put one on an invoice?',
  ],
  [
    'practical_pia',
    'writing to old clients every quarter',
    63,
    'Lives on a few old clients, and writes to them herself.',
    'Hey, we ran into each other below the question about finding work. That mail of one line to old clients, do those who still owe you something get it as well? I make Northwind, which takes over that half: it sees whose invoice will be late, and asks politely.',
  ],
];

/** Undefined for what other agents ask. */
export function answerForRedditors({ system, user }: ModelRequest): string | undefined {
  if (system.includes('You shortlist Reddit users')) {
    const names = [...user.matchAll(/^\d+\. u\/(\w+)/gm)].map(([, name]) => name);
    return JSON.stringify({ keep: names.filter((name) => (find(name)?.[2] ?? 50) >= 20) });
  }
  if (system.startsWith('You choose Reddit threads')) {
    const fitting = [...user.matchAll(/^(\d+)\. .*(invoice|paid|client)/gim)].map(([, place]) => place);
    return fitting.slice(0, 2).join(', ') || '-1';
  }
  const name = /^(?:Reddit user|Prospect): u\/(\w+)/m.exec(user)?.[1];
  if (!name) return undefined;
  const met = MET.find(([known, words]) => known === name && user.includes(words));
  const [, , score, why, message] = met ?? find(name) ?? [];
  if (user.endsWith('Score this prospect.')) {
    const unknown = 'Nothing here says that clients owe them money.';
    return JSON.stringify({ score: score ?? 30, reasoning: why ?? unknown, site_summary: '' });
  }
  return user.endsWith('Write the DM.') ? (message ?? 'NOTHING') : undefined;
}

const find = (name: string) => ROWS.find(([known]) => known === name);
