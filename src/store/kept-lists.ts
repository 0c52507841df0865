// A file that contains a list for each agent. Pages read these lists all the time, and each change writes all
// of them. So the file is parsed only once, and each item is converted to text only once.

import { isRecord } from '../shared/shared.ts';
import { leaveAlone, PARTLY_READABLE, readKept, writeKept } from './json-file.ts';

/** Never change these items and lists. Create new ones. */
export type KeptByAgent<Item> = Readonly<Record<string, readonly Item[]>>;

/** `shape` repairs a damaged item. */
export function keptLists<Item extends { id: string }>(file: string, shape: (item: Item) => Item) {
  return {
    load: () =>
      readKept<KeptByAgent<Item>>(file, (content) => {
        if (content && !isWhole(content)) leaveAlone(file, ...PARTLY_READABLE);
        return listsIn(content, shape);
      }),
    save: (lists: KeptByAgent<Item>) => writeKept(file, lists, [...textsOf(lists)]),
  };
}

/** Leaves out everything that is not an item, so that one damaged entry does not hide the others. */
function listsIn<Item extends { id: string }>(
  content: unknown,
  shape: (item: Item) => Item,
): KeptByAgent<Item> {
  const lists = Object.entries(isRecord(content) ? content : {});
  return Object.fromEntries(
    lists.flatMap(([agentId, items]) =>
      Array.isArray(items) ? [[agentId, items.filter((item: Item) => item?.id).map(shape)]] : [],
    ),
  );
}

const isWhole = (content: unknown) =>
  isRecord(content) &&
  Object.values(content).every((items) => Array.isArray(items) && items.every((item) => item?.id));

/** Makes sure that a damaged draft has a text and a context. */
export function draftInShape<Item extends { id: string }>(item: Item): Item {
  const { content, context } = item as { content?: unknown; context?: unknown };
  const hasContext = typeof context === 'object' && context !== null;
  if (typeof content === 'string' && hasContext) return item;
  return { ...item, content: typeof content === 'string' ? content : '', context: hasContext ? context : {} };
}

/** The same text as from `JSON.stringify` with an indent of two. */
function* textsOf(lists: KeptByAgent<object>): Generator<Uint8Array> {
  const agentIds = Object.keys(lists);
  yield Buffer.from(agentIds.length > 0 ? '{' : '{}');
  for (const [index, agentId] of agentIds.entries()) {
    yield Buffer.from(`${index > 0 ? ',' : ''}\n  ${JSON.stringify(agentId)}: `);
    const items = lists[agentId];
    for (const [place, item] of items.entries()) {
      yield place > 0 ? NEXT : FIRST;
      yield textOf(item);
    }
    yield Buffer.from(items.length > 0 ? '\n  ]' : '[]');
  }
  if (agentIds.length > 0) yield Buffer.from('\n}');
}

const FIRST = Buffer.from('[\n    ');
const NEXT = Buffer.from(',\n    ');

const texts = new WeakMap<object, Uint8Array>();

function textOf(item: object): Uint8Array {
  const known = texts.get(item);
  if (known) return known;
  const text = Buffer.from(JSON.stringify(item, null, 2).replaceAll('\n', '\n    '));
  texts.set(item, text);
  return text;
}
