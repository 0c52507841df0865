// The two ways to a new agent: the model asks, or the user answers setting by setting.

import { editor } from './editor.ts';
import { type Path, takePath } from './steps.ts';

export function build(path: Path): void {
  if (!editor.isEdited) {
    editor.agent.buildMode = path;
    tarvo.trackEvent({ event: 'onboarding_build_mode_selected', properties: { mode: path } });
  }
  takePath(path);
}
