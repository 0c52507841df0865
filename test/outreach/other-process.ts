// Started by the tests as a separate process. It writes until it is killed, or takes as many posts or pages
// as it can.

import { openOutreach } from '../../src/outreach/outreach.ts';

/**
 * `owner` is the site in the task 'pages', and the agent when posts are taken.
 */
const [task, folder, owner] = process.argv.slice(2);
const outreach = openOutreach(folder);

if (task === 'write') {
  for (let round = 1; ; round++) {
    const people = Array.from({ length: 20 }, (_, i) => ({
      key: `p${round}-${i}`,
      profileUrl: 'https://example.com',
    }));
    outreach.saveLinkedInCandidates('a', people);
    outreach.bumpDaily('a', { pages: 3 });
    outreach.linkedinSafety.recordSend('direct_message', 'a');
    // Printed after all three writes, so a number that the test has read stands for a finished
    // round.
    process.stdout.write(`${round}\n`);
  }
}

if (task === 'pages') {
  // The process id makes each process an agent of its own. The run limit of 100 is above the
  // shared 50, so the shared one ends the loop.
  const pages = outreach.pageBudget({
    site: owner as 'instagram',
    account: 'shop',
    agentId: String(process.pid),
    run: 100,
    hour: 50,
    day: 50,
  });
  while (!pages.take()) {}
  process.stdout.write(String(pages.used()));
  // Without this the process would go on to take posts.
  process.exit();
}

/**
 * A random order lets processes that run together meet on different posts.
 */
const posts = Array.from({ length: 100 }, (_, i) => String(i)).sort(() => Math.random() - 0.5);
const takes = (target: string) =>
  outreach.accountBook.take({
    site: 'twitter',
    account: 'shop',
    agentId: owner,
    draftId: `${owner}-${target}`,
    kind: 'reply',
    target,
  });
const won = posts.filter((post) => takes(post));
process.stdout.write(won.join('\n'));
