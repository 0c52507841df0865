// The two ways to a new agent: the model asks, or the user answers setting by setting.

import { editor } from './editor.ts';
import { type Path, takePath } from './steps.ts';

export function build(path: Path): void {
  const { agent, isEdited } = editor;
  // A user who leaves the set-up comes back to the path that they took last.
  if (!isEdited || (agent.buildMode && !agent.onboardingComplete)) agent.buildMode = path;
  if (!isEdited) {
    tarvo.trackEvent({ event: 'onboarding_build_mode_selected', properties: { mode: path } });
  }
  takePath(path);
}
