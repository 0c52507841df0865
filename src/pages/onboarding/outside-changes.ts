// Handles changes that another program makes to the agent while it is being edited here. Settings that the
// user has not touched are updated, and the user is asked about the rest.

import type { LiveAgent } from '../../shared/shared.ts';
import { confirmDialog } from '../kit/kit.ts';
import { isSame } from './answers.ts';
import { editor } from './editor.ts';
import { changedEditorFields, getBaseline } from './saving.ts';

/** Changes to these settings are ignored: they happen automatically, or the settings are not shown here. */
const IGNORED = new Set(['state', 'nextRunAt', 'schedulerOn', 'apiKey']);

export function startOutsideChanges(draw: () => void): void {
  tarvo.onMcpMutated(async ({ path }) => {
    if (!editor.isEdited || !concerns(path, editor.agent.agentId)) return;
    const agents = await tarvo.getAgents().catch(() => []);
    const stored = agents.find(({ id }) => id === editor.agent.agentId);
    if (!stored) return;
    // The current values are always used, so that the last change decides whether the agent runs after the
    // editing.
    const { schedulerOn, pausedForEditing } = stored;
    Object.assign(editor.agent, { schedulerOn, pausedForEditing });
    Object.assign(getBaseline(), { schedulerOn, pausedForEditing });
    await merge(stored);
    draw();
  });
}

function concerns(path: string, agentId: string): boolean {
  const resource =
    /^\/v1\/agents\/([^/]+)(?:\/(?:voice|scheduler|semantic\/(?:identity|targeting|style|limits)))?$/.exec(
      path,
    );
  try {
    return decodeURIComponent(resource?.[1] ?? '') === agentId;
  } catch {
    return false;
  }
}

async function merge(stored: LiveAgent): Promise<void> {
  const baseline = getBaseline();
  const names = Object.keys(baseline).filter(
    (name) => !IGNORED.has(name) && name in stored && !isSame(stored[name], baseline[name]),
  );
  if (names.length === 0) return;
  const own = new Set([...changedEditorFields(), ...Object.keys(editor.typed), ...unsettled()]);
  const conflicts = names.filter((name) => own.has(name));
  const keepsOwn =
    conflicts.length > 0 &&
    (await confirmDialog(
      `MCP also changed ${conflicts.join(', ')} while you were editing. Keep your local value?\n\nChoose Cancel to use the MCP value.`,
    ));
  for (const name of names) {
    baseline[name] = structuredClone(stored[name]);
    if (keepsOwn && own.has(name)) continue;
    editor.agent[name] = structuredClone(stored[name]);
    delete editor.typed[name as keyof typeof editor.typed];
    if (name === 'productUrl') editor.typedAddress = undefined;
  }
}

/** A text that the user is typing is theirs, even if it was just saved. */
const unsettled = () =>
  editor.typedAddress === undefined || editor.typedAddress === editor.agent.productUrl ? [] : ['productUrl'];
