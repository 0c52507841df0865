// The two ways to set up an agent: in a chat with the model, or manually.

import { editor } from './editor.ts';
import { type Path, takePath } from './steps.ts';

export function build(path: Path): void {
  const { agent, isEdited } = editor;
  // When the user returns to the set-up, they continue on the way that they used last.
  if (!isEdited || (agent.buildMode && !agent.onboardingComplete)) agent.buildMode = path;
  if (!isEdited) {
    tarvo.trackEvent({ event: 'onboarding_build_mode_selected', properties: { mode: path } });
  }
  takePath(path);
}
