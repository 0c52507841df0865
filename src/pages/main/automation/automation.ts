// When an agent runs: the row on every agent's card, and the editor behind it. Agents run continuously at
// their cadence, by a recurring rule, or in one-time windows. Whether a run posts or writes drafts for review
// is another setting, which the row shows too.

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
