import { expect, test } from 'vitest';
import { createPacedQueue } from '../../src/engine/engine.ts';

test('items are handled one at a time and only once; removed ones are skipped, and later ones are included', async () => {
  const queue = createPacedQueue<string>((name) => name);
  const done: string[] = [];
  const end = queue.workOff(async (name) => {
    expect([queue.inHand(), queue.add(name)]).toEqual([name, false]);
    if (name === 'ann') {
      expect(queue.withdraw((other) => other !== 'cleo')).toEqual(['ben', 'dora']);
      expect(queue.add('ben')).toBe(true);
    }
    done.push(name);
    return 1;
  });
  const names = ['ann', 'ben', 'cleo', 'dora', 'ben'];
  expect(names.map(queue.add)).toEqual([true, true, true, true, false]);
  expect(queue.workOff(async () => 0)).toBe(end);
  await end;
  expect(done).toEqual(['ann', 'cleo', 'ben']);
  expect(queue.isWorking()).toBe(false);
});

test('everything else gets its turn between items, even if there is no pause', async () => {
  const queue = createPacedQueue<string>((name) => name);
  const done: string[] = [];
  for (const name of ['ann', 'ben']) queue.add(name);
  await queue.workOff(async (name) => {
    if (name === 'ann') setImmediate(() => done.push('something else'));
    done.push(name);
    return 0;
  });
  expect(done).toEqual(['ann', 'something else', 'ben']);
});

test('the current item is told that it was stopped, unless it was added again', async () => {
  const queue = createPacedQueue<string>((name) => name);
  const stopped: boolean[] = [];
  for (const name of ['ann', 'ben']) queue.add(name);
  await queue.workOff(async (name) => {
    if (name === 'ann') {
      expect(queue.stop()).toEqual(['ben']);
      queue.add('cleo');
    }
    stopped.push(queue.isStopped());
    if (name === 'ann') queue.add(name);
    stopped.push(queue.isStopped());
    return 0;
  });
  expect(stopped).toEqual([true, false, false, false]);
  expect([queue.stop(), queue.isStopped()]).toEqual([[], false]);
});

test('an error ends the work, but keeps the waiting items', async () => {
  const queue = createPacedQueue<number>((id) => id);
  [1, 2].forEach(queue.add);
  await expect(queue.workOff(() => Promise.reject(new Error('no disk')))).rejects.toThrow('no disk');
  expect([queue.waiting(), queue.inHand(), queue.isWorking()]).toEqual([[2], undefined, false]);
  await queue.workOff(async () => 0);
  expect(queue.waiting()).toEqual([]);
});

test('owners take turns, regardless of the order in which their items were added', async () => {
  const queue = createPacedQueue<string>(
    (name) => name,
    ([owner]) => owner,
  );
  const done: string[] = [];
  ['a1', 'a2', 'a3', 'a4', 'b1'].forEach(queue.add);
  await queue.workOff(async (name) => {
    if (name === 'a1') ['b2', 'c1'].forEach(queue.add);
    done.push(name);
    return 0;
  });
  expect(done).toEqual(['a1', 'b1', 'c1', 'a2', 'b2', 'a3', 'a4']);
});
