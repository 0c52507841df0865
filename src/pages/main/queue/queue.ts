// The Actions queue: one list of everything that waits for the user's word, whoever wrote it. It draws rows, takes
// the keys, and knows no kind of draft by name. A subject brings its own as a `QueueSource`, which `page.ts` lists:
//
//   export const draftSource: QueueSource = {
//     agents: () => agents whose tabs it wants, in order,
//     items: (agents) => [{ key: 'a/1', agentId: 'a', rank: 0, at: draft.generatedAt, row: () => ({ … }) }],
//     …
//   };
//
// When items came or went, it calls `drawQueue()`, when one has changed, `drawItems(key)`. Before it does what
// the user decided about an item, it calls `decided(key)`, and the next one is current.

export { contextFacts, contextSection } from './context.ts';
export { openDraftEditor } from './editor.ts';
export { keyHints } from './keys.ts';
export { openQueue, startQueue } from './pane.ts';
export { drawItems, moveTo, queueRow } from './rows.ts';
export {
  drawQueue,
  drawQueueBar,
  isQueueEmpty,
  onEmptyChange,
  onFilter,
  queueSection,
} from './section.ts';
export { newSkipAnswer, type SkipAnswer, skipPanel } from './skip-panel.ts';
export {
  type OtherView,
  type QueueButton,
  type QueueNote,
  type QueueRow,
  type QueueSource,
  setQueue,
} from './sources.ts';
export { agentsInView, decided, view } from './view.ts';
