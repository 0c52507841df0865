// When an agent runs: the row that every agent's card carries, and the editor behind it. Agents run
// continuously at their cadence, by a recurring rule, or in one-time windows. What a run makes, posts or
// drafts for review, is a question of its own; the row answers it too.

import { startOutlooks } from './outlook.ts';
import { startWindows } from './windows.ts';
import './automation.css';

export { proposeSchedules, showSchedules } from './chat-cards.ts';
export { openEditor as openScheduleEditor } from './editor.ts';
export { frequenciesOf, isDaily } from './fields.ts';
export { hasPassed, PASSED, temporaryPlan } from './plan.ts';
export { automationRow, setAutomationMenu } from './row.ts';
export { summaryParts } from './summary.ts';

export function startAutomation(): void {
  startWindows();
  startOutlooks();
}
