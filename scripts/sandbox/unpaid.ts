// A thread of forty people on the stand-in of Reddit, and what the model makes of each: whom it takes on, and what the
// agent writes to them.

import type { ModelRequest } from '../../test/doubles/llm.ts';

/** Name, comment, score and its reason; and a message to those who fit. */
type Row = [name: string, comment: string, score: number, why: string, message?: string];

const ROWS: Row[] = [
  [
    'gaffer_gus',
    'Seven months for two days of lighting a commercial. The agency said that the system of their client had eaten the purchase order number. Twice.',
    88,
    'Waited seven months, and was told about a lost order number twice.',
    "Hey, did the order number turn out to be lost, or was it the agency's budget? I make Northwind. It tells freelancers which invoices are about to get stuck and reminds the client politely, so you would have heard of that number in week five and not in month seven.",
  ],
  [
    'subtitle_sanna',
    '140 days. The film had its premiere, won something, and was on a plane when I watched it. Then they paid the subtitles.',
    90,
    'The film was on a plane before her invoice was paid.',
    'Hey, 140 days for subtitles that were already on a plane. I make Northwind, which warns you when a client is going to pay late and sends the reminder for you. With film people, do you get to talk to whoever pays, or only to production?',
  ],
  [
    'fence_and_gate',
    'My record is a garden wall, five months. I drove past it every morning and it looked paid.',
    81,
    'Passed his own unpaid wall every morning for five months.',
    'Five months of driving past your own unpaid wall sounds tiring. I make Northwind: it tells you early which customers will be late, and asks them politely in writing. Was that one a company or a private person?',
  ],
  [
    'two_desks_studio',
    'There are two of us. We take turns at writing the unpleasant mail, and we both say that it is the turn of the other one.',
    93,
    'Two people who put off the reminders between them.',
    "Hey, so who wrote the last reminder at yours? I make Northwind for studios of two or three people. It sees which invoices will be late and writes that mail, so it is nobody's turn any more.",
  ],
  [
    'lathe_lena',
    'Net 30, they say, and mean thirty working days from the moment when somebody finds the envelope.',
    79,
    'Her clients stretch thirty days as they like.',
    'Hey, thirty working days from finding the envelope is a new one to me. I make Northwind, which tells you which clients will stretch it this time, and reminds them before the date. Are yours mostly large companies?',
  ],
  [
    'grant_writer_gwen',
    'A foundation that gives money away for a living owed me mine for half a year.',
    85,
    'A foundation owed her money for half a year.',
    'Hey, half a year for a grant application is longer than the grant takes. I make Northwind, which reminds clients of open invoices in a tone that you can keep working with afterwards. Do you still write for that foundation?',
  ],
  [
    'mixdown_mo',
    'I still have the master of an album from 2023. They have a rough mix and I have an unpaid invoice. We are both stubborn.',
    83,
    'Holds back a master until the invoice is paid.',
    'Hey, a master from 2023 that nobody has paid for yet. I make Northwind. It will not move a band that has stopped answering, but it does tell you which of the next clients will be late, while they still answer. Do you take a deposit now?',
  ],
  [
    'locum_vet_lou',
    'Vets pay late too. The practice owed me for eleven night shifts and sent me a basket with dog biscuits.',
    76,
    'A practice owed her for eleven night shifts.',
    'Eleven night shifts, and then dog biscuits. I make Northwind, which shows you which practices will pay late and sends them a polite reminder, so that you need not write it after a shift. How many practices do you invoice?',
  ],
  [
    'stairwell_sketches',
    'I add a small drawing of a snail to the second reminder. The third one has two snails. There has never been a fourth.',
    80,
    'Writes every reminder herself, with snails.',
    'Hey, does the one with two snails get paid at once, or do people write back about it? I make Northwind, which tells you beforehand which clients will need a reminder. The drawing would stay with you.',
  ],
  [
    'cable_tidy_kim',
    'The client went quiet for ten weeks and then asked for a discount for prompt payment.',
    91,
    'A client asked for a prompt payment discount after ten weeks.',
    'Hey, did you give them the discount? I make Northwind, which reminds clients politely from the first week on, so that ten weeks of silence are not an option. It is made for people who send their own invoices, like you.',
  ],
  [
    'paper_planes_pr',
    'Four people, nineteen open invoices. On Fridays I open the list, look at it, and close it again.',
    95,
    'Nineteen open invoices and a Friday ritual of not writing.',
    'Hey, how old is the oldest of your nineteen? I make Northwind for studios of your size. It says which of them will really be late and asks those clients politely, so on Fridays you would only have to look at the list.',
  ],
  [
    'rootcanal_copy',
    'I write websites for dentists. They know all about reminders. They do not like getting them.',
    82,
    'Writes for dentists who do not like reminders.',
    'Hey, dentists who do not like reminders, of all people. I make Northwind, which asks clients for late money politely and in writing. Do yours forget, or do they wait until you ask?',
  ],
  [
    'harbour_hanne',
    'Ninety days is normal in shipping. I translate the contracts, so I have only myself to blame.',
    74,
    'Waits ninety days as a rule, and translates the contracts that say so.',
    'Hey, at ninety days as the normal case, when do you start to worry? I make Northwind, which cannot change the contract, but tells you which clients will go beyond it, and asks them the day after.',
  ],
  [
    'tempo_tantrum',
    'Wedding band. The couple was divorced before the second half arrived.',
    72,
    'Got the second half after the divorce.',
    'Hey, which of the two paid the second half in the end? I make Northwind, which tells you when an invoice is going to be late and asks for it early. For weddings that would be before the photos are back.',
  ],
  [
    'plain_type_pete',
    'Every time I think that a friendly call would do it, and every time I clean the kitchen in place of it.',
    89,
    'Cleans the kitchen in place of calling clients.',
    'Hey, what keeps you from calling, the talk itself or not knowing who picks up? I make Northwind, which asks late clients in writing and politely, so that you can leave both the phone and the kitchen alone.',
  ],
  [
    'tiles_by_theo',
    'The architect says that the owner pays, and the owner says that the architect does. It is a nice bathroom.',
    77,
    'Architect and owner point at each other.',
    "Hey, whose name is on that invoice, the architect's or the owner's? I make Northwind, which reminds clients of open invoices early, before they have found somebody else who should pay.",
  ],
  [
    'index_card_ida',
    'I make indexes for books. Under L you find: late payment, see publisher.',
    86,
    'Waits for publishers so often that she jokes about it in indexes.',
    'Hey, do your publishers pay by the book or all at once per season? I make Northwind, which tells you which of them will be late this time, and sends the reminder. That entry under L could get shorter.',
  ],
  [
    'drone_dorit',
    'Four months for forty seconds of a roof. I could have flown there and asked. I did, in fact.',
    84,
    'Went to a client in person after four months.',
    'Hey, and what did they say when you stood there? I make Northwind, which asks late clients for you, politely and in writing. For forty seconds of a roof you should not have to travel.',
  ],
  [
    'quiet_carpentry',
    'I do not write reminders. I send a photo of my daughter in front of the empty fruit bowl. My wife says that this is not professional.',
    78,
    'Sends a photo in place of a reminder.',
    'Hey, has the photo with the fruit bowl ever not worked? I make Northwind, which writes the reminders for people who would rather not. It tells you beforehand who will need one.',
  ],
  [
    'night_bus_nils',
    'They paid after I moved my invoice from "kind regards" to "regards".',
    75,
    'Measures his reminders in regards.',
    'Hey, how many reminders did it take until the "kind" was gone? I make Northwind, which tells you which clients will pay late and writes to them early, while you still mean the kind regards.',
  ],
  [
    'mural_marit',
    'A town owed me for a mural for eight months. It shows the mayor. He smiles.',
    87,
    'A town owed her for a mural for eight months.',
    'Hey, was it the town hall that was slow, or one person in it? I make Northwind. It sees which clients will pay late and reminds them politely, which matters with a town that you may want to paint for again.',
  ],
  [
    'voice_of_vera',
    'I am the voice that says "your call is important to us" for a company that has not paid me since June.',
    94,
    'Is the hotline voice of a company that does not pay her.',
    'Hey, so when you call them about the money, you hear yourself? I make Northwind, which asks late clients in writing, and goes on asking politely. Has anybody there answered you since June?',
  ],
  [
    'bees_on_roofs',
    'Hotels want the honey on the first and pay on the last. Of some month.',
    68,
    'Sells to hotels that pay when they like.',
    'Hey, the last of some month is a date that I would not plan with. I make Northwind, which tells small businesses whose payment is going to slip this month and reminds them. Do they all pay late, or is it always the same ones?',
  ],
  [
    'spreadsheet_sol',
    'I colour the cell orange after 30 days and red after 60. It is a very warm spreadsheet.',
    92,
    'Keeps a spreadsheet that is mostly orange and red.',
    'Hey, which cell has been red the longest? I make Northwind, which does what your colours do, only earlier: it says which invoices will turn red, and writes to those clients before.',
  ],
  [
    'captain_caption',
    'Our biggest client is the slowest one. We are three people, and we are all very polite to them.',
    93,
    'Three people who depend on their slowest client.',
    'Hey, how much of your year is that one client? I make Northwind for small teams. It asks for late money politely enough for somebody whom you cannot afford to lose.',
  ],
  [
    'hinge_and_bracket',
    'Is there a country where this is better? I would move the workshop.',
    57,
    'Would move away because of late clients.',
    'Hey, if anybody names that country, I would like to know as well. Until then I make Northwind, which tells small workshops which customers will pay late, and reminds them politely. Who is slower at yours, companies or private people?',
  ],
  [
    'greta_gets_it',
    'I only take half in advance since a yoga studio taught me to breathe.',
    64,
    'Takes half in advance since she waited for a yoga studio.',
    'Hey, half in advance, and does the second half come by itself since then? I ask because I make Northwind, which reminds clients politely of exactly that half.',
  ],
  [
    'letterpress_leo',
    'The invitation said "no gifts". The couple extended that to my invoice.',
    73,
    'A couple never paid for its invitations.',
    'Hey, did the money for those invitations ever come? I make Northwind, which tells you early which invoices are going the same way, and asks while the couple still answers.',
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

/** People whom Maya has answered in other threads, recognised by their comments. */
const MET: Row[] = [
  [
    'saved_replies_sam',
    'after the first invoice or after the third',
    66,
    'Knows that an invoice is where customers decide whether they stay.',
    'Hey, we were both in that thread about people who leave after an invoice. I make Northwind, which sees which invoices will be late and reminds customers politely, so that at least the reminder is no reason to go. First or third invoice, which one is it at yours?',
  ],
  [
    'studio_lena',
    'friendly to the wrong person',
    94,
    'Her biggest client pays two months late, and she has run out of reminders.',
    'Hey, we met below your question about the client who pays 60 days late. Have you found out by now who runs the payments there? I make Northwind, which tells you when one of your invoices is about to lie around again, and asks politely before it does.',
  ],
  [
    'words_by_wim',
    'charge the legal late fee',
    87,
    'Does not dare to charge a late fee.',
    'Hey, we were both in that thread about clients who pay two months late. Have you ever put the late fee on an invoice? I make Northwind, which reminds clients early and politely, so that the fee need not come up at all.',
  ],
  [
    'practical_pia',
    'writing to old clients every quarter',
    63,
    'Lives on a few old clients, and writes to them herself.',
    'Hey, we ran into each other below the question about finding work. Those old clients you write to every quarter, do they pay on time? I make Northwind, which tells you whose invoice will be late, and takes over that mail.',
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
  return user.includes('Write the DM.') ? (message ?? 'NOTHING') : undefined;
}

const find = (name: string) => ROWS.find(([known]) => known === name);
