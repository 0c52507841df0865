// What each agent remembers: its own texts, the user's corrections and the rules learned from them,
// and how the next prompt carries all that.

export {
  buildContext,
  buildDmContext,
  buildTargetingContext,
  formatFeedbackForPrompt,
  getFeedbackContext,
} from './context.ts';
export { addEntry, formatForPrompt, getByCategory, type NewEntry } from './entries.ts';
export { changeLearned, clearLearning, type Learned, loadMemory, newId, saveMemory } from './file.ts';
