// What it costs to add a draft to a thousand others, compared with safely writing the same bytes; and what it
// costs a page to list them.

import { mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { createItemSet } from '../../src/backlog/item-set.ts';
import { pendingDrafts } from '../../src/backlog/lists.ts';
import { createPending } from '../../src/backlog/pending.ts';
import { writeWhole } from '../../src/store/store.ts';
import { plainHost } from '../../test/doubles/engine.ts';
import { compared } from '../compared.ts';
import type { Measurement } from './bench.ts';

const DRAFTS = 1000;
const TEXT =
  'I saw your post about pots and liked how you glaze them. Ours need two days more to dry. '.repeat(4);

export async function bench(): Promise<Measurement[]> {
  const folder = mkdtempSync(join(tmpdir(), 'tarvo-bench-'));
  try {
    const host = plainHost(folder);
    host.store.saveAgents([{ id: 'a', platform: 'reddit-reply' }]);
    const drafts = pendingDrafts(host.store);
    // The engine given here grants every target and ignores what is written anew, so no draft is
    // turned away on its account and the time goes into storing.
    const pending = createPending(host, {
      drafts,
      published: createItemSet(),
      engine: { claimTarget: () => true, writtenAnew() {} },
    });
    let next = 0;
    // Takes a new number for the id and the address on each call, so it adds a draft instead of
    // storing the same one again. Filling and measuring share the counter, so their ids never
    // collide.
    const store = () => {
      const id = String(next++);
      const context = {
        postUrl: `https://www.reddit.com/r/pots/comments/${id}/`,
        postText: TEXT,
        author: 'r/pots',
      };
      pending.persistDraft('a', { id, type: 'reply', content: TEXT, context });
    };
    for (let draft = 0; draft < DRAFTS; draft++) store();
    // Read after the filling and before the measuring, so the yardstick is the file with a
    // thousand drafts. It stays the same text in every round, while the measured calls go on
    // adding drafts.
    const text = readFileSync(join(host.store.dataDir, 'pending-backlog.json'), 'utf8');
    return [
      await compared(
        `a draft stored beside ${DRAFTS} others, beside writing the same bytes`,
        store,
        () => writeWhole(join(folder, 'same'), text),
        { goal: 2 },
      ),
    ];
  } finally {
    rmSync(folder, { recursive: true, force: true });
  }
}
