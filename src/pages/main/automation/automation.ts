// When an agent runs: the row on every agent's card, and the editor that it opens. Agents run continuously at
// an interval, by a rule, or in one-time windows. Whether they publish automatically or write drafts for
// review is a separate setting, which the row shows too.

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
