// What agents learn from their user: how much each one may learn, what it has learned, and the one way to
// report what the user did to a draft.

export { saveDraftFeedback } from './feedback.ts';
export { openLearningsModal } from './modal.ts';
export { primeLearningMode, teachesByDefault } from './modes.ts';
export { learningsItem, startLearnings } from './start.ts';
export { teachToggle } from './teach-toggle.ts';
