/** Takes all entries of one account out of a queue, in their order; the others keep theirs. */
export function takeAccountEntries<Entry>(
  queue: Entry[],
  accountId: string,
  resolveAccount: (entry: Entry) => string | null | undefined,
): Entry[] {
  const { taken = [], kept = [] } = Object.groupBy(queue, (entry) =>
    resolveAccount(entry) === accountId ? 'taken' : 'kept',
  );
  queue.splice(0, queue.length, ...kept);
  return taken;
}
