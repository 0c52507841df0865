// What agents learn from their user: how much each may learn, what it has learned, and reporting what the
// user did with a draft.

export { saveDraftFeedback } from './feedback.ts';
export { openLearningsModal } from './modal.ts';
export { primeLearningMode, teachesByDefault } from './modes.ts';
export { learningsItem, startLearnings } from './start.ts';
export { teachToggle } from './teach-toggle.ts';
