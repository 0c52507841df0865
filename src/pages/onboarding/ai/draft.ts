// Applies the model's proposal. From then on, the agent is stored.

import type { AgentConfigDraft } from '../../../shared/shared.ts';
import { skillOf } from '../answers.ts';
import { adoptedCompany } from '../company.ts';
import { change, editor } from '../editor.ts';
import { newAgentsModel } from '../model/model.ts';
import { describedBy, namedBy, settingsOf } from './proposal.ts';

/** Called when the agent is for a different company than before. */
export function forgetCompany(): void {
  const texts = { personaName: '', personaBio: '', productDesc: '', generatedPersona: '' };
  const customers = { productUrl: '', icpDescription: '', icpProfile: null, dmKeywords: [] };
  change({ ...texts, ...customers, topics: [], keywords: [] });
}

/**
 * Works without a proposal too, if the model never made one: the site and the earlier steps contain enough.
 */
export function takeDraft(draft: AgentConfigDraft | null): void {
  const { agent } = editor;
  const company = adoptedCompany();
  editor.isCommitted = true;
  change({
    ...(company
      ? { personaName: company.personaName, ...namedBy(draft ?? {}) }
      : describedBy(draft ?? {}, agent)),
    ...settingsOf(draft ?? {}, agent, skillOf(agent)),
    ...(!agent.aiProvider && newAgentsModel()),
  });
}
