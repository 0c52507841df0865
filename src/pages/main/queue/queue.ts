// The Actions queue: one list of everything from all agents that waits for the user's decision. It draws the
// rows and handles the keyboard, but knows nothing about the kinds of drafts. Each kind is a `QueueSource`,
// and `page.ts` lists them:
//
//   export const draftSource: QueueSource = {
//     agents: () => the agents that get a tab, in their order,
//     items: (agents) => [{ key: 'a/1', agentId: 'a', rank: 0, at: draft.generatedAt, row: () => ({ … }) }],
//     …
//   };
//
// A source calls `drawQueue()` when items were added or removed, and `drawItems(key)` when one has changed.
// When the user has decided about an item, it first calls `decided(key)`, which makes the next one current.

export { contextFacts, contextSection } from './context.ts';
export { openDraftEditor } from './editor.ts';
export { keyHints } from './keys.ts';
export { openQueue, startQueue } from './pane.ts';
export { age, drawItems, moveTo, queueRow } from './rows.ts';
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
