// What the stand-in of the language model says. It knows the threads of the stand-in of Reddit well
// enough to give each of them an answer of its own.

import { answerInterview } from '../../test/doubles/interview.ts';
import type { ModelRequest } from '../../test/doubles/llm.ts';
import { answerForBusinesses } from './businesses.ts';
import { answerForCampaigns } from './campaigns.ts';
import { answerForFacebook } from './facebook.ts';
import { answerForFeeds } from './feeds.ts';
import { answerForInstagram } from './instagram.ts';
import { answerForInstagramPeople } from './instagram-people.ts';
import { answerForLinkedIn } from './linkedin.ts';
import { answerForLinkedInPeople } from './linkedin-people.ts';
import { answerForPeople } from './people.ts';
import { answerForColumns } from './people-list.ts';
import { answerForPosts } from './reddit-posts.ts';
import { answerForRedditors } from './unpaid.ts';

/**
 * Plays the language model for the sandbox: one prompt goes in, one text comes out. The request
 * passes through sources in a fixed order, and the first that recognises it decides: the
 * interview, the joke, the functions of the agents, two fixed answers for picking numbers, and
 * last replyTo. A function that does not recognise a prompt returns undefined, which passes it on;
 * replyTo has a general answer for what is left.
 */
export function answer(request: ModelRequest): string {
  const { system, user } = request;
  const inInterview = answerInterview(request);
  if (inInterview) return inInterview;
  // Tested before the agents are asked, so the word joke anywhere in a user prompt, even inside a
  // quoted post, brings this answer.
  if (/joke/i.test(user))
    return 'Why did the invoice break up with the client? It was tired of being ignored.';
  // Order matters where prompts are alike: answerForPeople takes whatever ends in "Score this
  // prospect." and would score people on Instagram by the table for X, so answerForInstagramPeople
  // has to come before it.
  const post =
    answerForCampaigns(request) ??
    answerForColumns(request) ??
    answerForBusinesses(request) ??
    answerForLinkedInPeople(request) ??
    answerForRedditors(request) ??
    answerForInstagramPeople(request) ??
    answerForPeople(request) ??
    answerForPosts(request) ??
    answerForInstagram(request) ??
    answerForFacebook(request) ??
    answerForLinkedIn(request) ??
    answerForFeeds(request);
  // An empty string stops the ?? chain but fails this test, and so moves on to the answers below.
  if (post) return post;
  if (user.includes('Return the numbers')) return '0, 1, 2';
  if (user.includes('Where should the reply go?') || user.includes('ONLY the comment number')) return '1';
  // Both prompts are searched, so a subject named only in the system prompt counts too.
  return replyTo(`${user} ${system}`);
}

/**
 * Position decides, not how well a pattern fits: a text with both "late invoice" and "paper" gets
 * the second reply, not the last. Patterns with common words belong near the end.
 */
const replies: [about: RegExp, reply: string][] = [
  [
    /first 10 paying customers|first customers/i,
    'The free plan is usually the answer. I charged the eleventh person, told them why, and nine of the first ten paid the month after. Whoever leaves at the word "price" was never going to tell you anything useful.',
  ],
  [
    /60 days late|late invoice|late fee|argue about invoices/i,
    'Ask for the payment run, not for the payment: "Which day does your run go out, and when do you need the invoice for it?" is a question that accounts departments like to answer. With two of my clients it took a month off the wait.',
  ],
  [
    /finding work|pipeline/i,
    'What kept mine alive was a note in the calendar six weeks after each job: how is the thing doing? Half of them answer, and one in five has something new on the table.',
  ],
  [
    /support eats/i,
    'Count which screen people are on when they write. With us three of the five questions came from the same one, and a sentence above the button ended them.',
  ],
  [
    /raised prices/i,
    'Sixty days of notice is the part that most people skip. We wrote to the oldest customers first and by name, and the only complaint was that the mail was too long.',
  ],
  [
    /churn/i,
    'A pause button told me more than any exit survey. A third of those who wanted to leave took it, and the date they chose to come back was the reason.',
  ],
  [
    /cold outreach/i,
    'The moment is often public: a job advert for the thing you replace, a complaint, a new office. Twenty mails about that beat six hundred about the company name.',
  ],
  [
    /bakery|paper/i,
    'Before you buy anything, let the person who copies the slips at nine in the evening write down what they change while copying. That list is your order form.',
  ],
];

/** The first reply whose subject the text is about. */
export function replyTo(text: string): string {
  const fitting = replies.find(([about]) => about.test(text));
  return (
    fitting?.[1] ??
    'I had the same question two years ago. What helped was to do the smallest version by hand for ten people and to write down where it hurt.'
  );
}
