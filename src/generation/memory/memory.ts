// What each agent remembers: its own texts, the user's corrections, the rules learned from them, and the
// parts of the next prompt that contain all this.

export {
  buildContext,
  buildDmContext,
  buildTargetingContext,
  formatFeedbackForPrompt,
  getFeedbackContext,
} from './context.ts';
export { addEntry, formatForPrompt, getByCategory, type NewEntry } from './entries.ts';
export {
  changeLearned,
  clearLearning,
  forgetFeedback,
  type Learned,
  loadMemory,
  newId,
  saveMemory,
} from './file.ts';
