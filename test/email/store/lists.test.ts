/*
 * Checks the life of the rows of an imported list: they are stored, claimed by a worker, given a
 * result, and perhaps released or queued again. `list` creates the campaign and its rows, and the
 * tests then call the store and read the rows back. Other tests cover reading in pages, the
 * progress of whole lists and the search for people who are already known.
 */
import { expect, test } from 'vitest';
import type { ListRowInput } from '../../../src/email/store/store.ts';
import type { ListRowStatus } from '../../../src/shared/shared.ts';
import { at, campaignIn, temporaryEmails } from './temporary.ts';

/**
 * Rows get their position as `rowIndex` and are read back in that order, so `stored[2]` is the
 * third row passed in. The tests use this to get from a position to an id.
 */
function list(rows: Partial<ListRowInput>[] = []) {
  const store = temporaryEmails();
  const campaignId = store.createCampaign({ agentId: 'a', name: 'Potters', source: 'csv' });
  store.insertListRows(
    campaignId,
    'a',
    rows.map((row, rowIndex) => ({ rowIndex, ...row })),
  );
  const { rows: stored } = store.listRowsPage(campaignId);
  return { store, campaignId, stored };
}

test('waiting rows are taken only once, in order or by id', () => {
  const done = { status: 'drafted' } as const;
  const { store, campaignId, stored } = list([{}, done, {}, done, done, {}, done, {}]);
  const claim = (k: number, only?: string) =>
    store.claimListRows(campaignId, k, { only }).map(({ row_index }) => row_index);
  // A row asked for by id is taken out of turn, but only if it still waits and belongs to the
  // campaign. Row 1 is already drafted, so it gives nothing.
  expect(claim(1, stored[7].id)).toEqual([7]);
  expect(claim(1, stored[1].id)).toEqual([]);
  expect(store.claimListRows('another', 1, { only: stored[0].id })).toEqual([]);
  // Rows 0, 2, 5 and 7 were waiting and 7 is already taken, so these three are the rest and the
  // next claim finds none.
  expect(claim(3)).toEqual([0, 2, 5]);
  expect(claim(3)).toEqual([]);
  expect(store.getListRow(stored[0].id)).toMatchObject({ status: 'processing', attempts: 1 });
});

test('a row whose worker has ended is released', () => {
  const { store, campaignId, stored } = list([{}, {}]);
  const [old, young] = stored;
  at('2026-03-01T10:00:00.000Z');
  store.claimListRows(campaignId, 1);
  at('2026-03-01T10:06:00.000Z');
  store.claimListRows(campaignId, 1);
  at('2026-03-01T10:11:00.000Z');
  // At 10:11 the first claim is 11 minutes old and the second 5, so a limit of 10 minutes releases
  // only the first row. With a limit of 0 the second follows, and the first is not counted again.
  expect(store.resetStaleProcessing(10)).toBe(1);
  expect([old, young].map(({ id }) => store.getListRow(id)?.status)).toEqual(['pending', 'processing']);
  expect(store.resetStaleProcessing(0)).toBe(1);
});

test('a row that is tried again keeps what was found until there is something better', () => {
  const { store, stored } = list([{ contactEmail: ' Bo@Pots.example', domain: 'www.pots.example' }]);
  const [{ id }] = stored;
  expect(stored[0]).toMatchObject({ contactEmail: 'bo@pots.example', domain: 'pots.example' });
  store.setListRowResult(id, {
    status: 'low_score',
    failReason: 'No fit',
    foundEmail: 'Bo@pots.example',
    icpScore: 20,
  });
  store.requeueListRow(id, { manualEmail: ' BO.Li@pots.example', forceDraft: true });
  // An empty request must not undo the one before: the address typed by hand and `force_draft`
  // stay, and only the reason of the failure is removed.
  store.requeueListRow(id, {});
  expect(store.getListRow(id)).toMatchObject({
    status: 'pending',
    fail_reason: null,
    contact_email: 'bo.li@pots.example',
    found_email: 'bo@pots.example',
    domain: 'pots.example',
    force_draft: 1,
  });
  // This result has no score or address, so the earlier ones have to stay.
  store.setListRowResult(id, { status: 'failed' });
  expect(store.getListRow(id)).toMatchObject({
    status: 'failed',
    icp_score: 20,
    found_email: 'bo@pots.example',
  });
  store.skipListRow(id);
  expect(store.getListRow(id)?.status).toBe('skipped');
});

test('whoever was left out because of another campaign gets their turn when one is deleted', () => {
  const { store, campaignId, stored } = list([
    {},
    { status: 'duplicate', failReason: 'Twice in the file' },
    {},
  ]);
  store.setListRowResult(stored[0].id, { status: 'duplicate', failReason: 'Another email waits' });
  store.setListRowResult(stored[2].id, { status: 'drafted' });
  store.deleteCampaign(campaignIn(store, 'Last year').campaignId);
  const { rows } = store.listRowsPage(campaignId);
  // Only row 0 was left out because of another e-mail. Row 1 repeats a row of its own file, which
  // no deletion elsewhere changes, and row 2 already has its draft.
  expect(rows.map(({ status }) => status)).toEqual(['pending', 'duplicate', 'drafted']);
});

test('long lists are read in pages, and requests of other programs cannot break this', () => {
  const { store, campaignId } = list([{}, {}, { status: 'failed', failReason: 'No name' }, {}, {}]);
  const page = (options: object) => {
    const { rows, nextCursor } = store.listRowsPage(campaignId, options);
    return [rows.map(({ rowIndex }) => rowIndex), nextCursor];
  };
  // The cursor is the index of the first row not yet read, and null after the last one.
  expect(page({ limit: 2 })).toEqual([[0, 1], 2]);
  expect(page({ limit: '2', cursor: '2' })).toEqual([[2, 3], 4]);
  expect(page({ limit: 2, cursor: 4 })).toEqual([[4], null]);
  // Numbers out of range fall back to the defaults instead of giving an empty page.
  expect(page({ limit: 0, cursor: -3 })).toEqual([[0, 1, 2, 3, 4], null]);
  expect(page({ statuses: ['failed', 7] })).toEqual([[2], null]);
  const many: unknown[] = Array(20).fill('skipped');
  // Only the first 20 states are used, so 'pending' in place 21 has no effect. A value that is not
  // an array, as in the next check, means no filter at all.
  expect(page({ statuses: [...many, 'pending'] })).toEqual([[], null]);
  expect(page({ statuses: 'pending' })).toEqual([[0, 1, 2, 3, 4], null]);
  const names = (options: { statuses?: ListRowStatus[]; limit?: number }) =>
    store.listRows(campaignId, options).map(({ rowIndex }) => rowIndex);
  // `listRows` applies the limit before the filter: the failed row has index 2, so it is not among
  // the first two and the second answer is empty.
  expect([
    names({ limit: 2 }),
    names({ limit: 2, statuses: ['failed'] }),
    names({ statuses: ['failed'] }),
  ]).toEqual([[0, 1], [], [2]]);
});

test('the lists of an agent show their progress until they are deleted', () => {
  const { store, campaignId } = list([{}, { status: 'failed' }]);
  campaignIn(store);
  store.updateCampaign(campaignId, {
    listMeta: { fileName: 'a.csv', listType: 'company', importedAt: 'then', rowCount: 2, personalize: false },
  });
  store.createCampaign({ agentId: 'a', name: 'Pushed', source: 'mcp' });
  // The list without `listMeta` gets default values. The ordinary campaign made above must not
  // appear, since the arrays have to be equally long.
  expect(store.csvListsStatus('a')).toMatchObject([
    { name: 'Pushed', listType: 'contact', fileName: null, personalize: true, contextFiles: [], total: 0 },
    {
      campaignId,
      fileName: 'a.csv',
      listType: 'company',
      importedAt: 'then',
      personalize: false,
      total: 2,
      byStatus: { pending: 1, failed: 1 },
    },
  ]);
  expect([store.nextListRowIndex(campaignId), store.nextListRowIndex('none')]).toEqual([2, 0]);
  store.deleteListCampaign(campaignId);
  expect(store.csvListsStatus('a')).toHaveLength(1);
  // The campaign is only archived and can still be read, but its rows no longer count, so
  // numbering starts at 0 again.
  expect(store.getCampaign(campaignId)?.status).toBe('archived');
  expect(store.nextListRowIndex(campaignId)).toBe(0);
});

test('a person on a new list is recognised by any identifier, the most reliable first', () => {
  const { store, stored } = list([
    { identityKey: 'x:1', contactEmail: 'bo@pots.example' },
    { linkedinUrl: 'https://linkedin.com/in/cy' },
    { contactName: 'Di', company: 'Pots & Pans' },
    { contactEmail: 'el@pots.example', status: 'failed' },
  ]);
  const prospect = store.upsertProspect({
    email: 'fi@pots.example',
    sourceUrl: 'https://linkedin.com/in/fi',
  });
  // Turns a match into something easy to compare: the position of a list row, the id of a
  // prospect, or null.
  const find = (person: object) => {
    const found = store.findListDuplicate(person);
    return (
      found &&
      (found.kind === 'existing_list' ? stored.findIndex(({ id }) => id === found.id) : found.prospectId)
    );
  };
  // The e-mail address belongs to the prospect, but a match of any identity key goes first and
  // leads to row 0.
  expect(find({ identityKeys: ['x:0', 'x:1'], contactEmail: 'fi@pots.example' })).toBe(0);
  expect(find({ contactEmail: 'BO@pots.example' })).toBe(0);
  expect(find({ contactEmail: 'Fi@pots.example' })).toBe(prospect);
  expect(find({ linkedinUrl: 'https://LinkedIn.com/in/Cy' })).toBe(1);
  expect(find({ linkedinUrl: 'https://LinkedIn.com/in/Fi' })).toBe(prospect);
  expect(find({ contactName: 'di', company: ' POTS & pans ' })).toBe(2);
  // Name and company are the same as in row 2, but a domain that the row does not have prevents
  // the match.
  expect(find({ contactName: 'Di', domain: 'pots.example', company: 'Pots & Pans' })).toBeNull();
  // A failed row does not keep its person from being listed again.
  expect(find({ contactEmail: 'el@pots.example' })).toBeNull();
  expect(find({})).toBeNull();
});
