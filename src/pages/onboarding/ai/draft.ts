// Takes over what the model proposed; from then on the agent is stored.

import type { AgentConfigDraft } from '../../../shared/shared.ts';
import { skillOf } from '../answers.ts';
import { adoptedCompany } from '../company.ts';
import { change, editor } from '../editor.ts';
import { newAgentsModel } from '../model/model.ts';
import { describedBy, namedBy, settingsOf } from './proposal.ts';

/** Called when the agent turns out to be for another company than the one it was made for. */
export function forgetCompany(): void {
  const texts = { personaName: '', personaBio: '', productDesc: '', generatedPersona: '' };
  const customers = { productUrl: '', icpDescription: '', icpProfile: null, dmKeywords: [] };
  change({ ...texts, ...customers, topics: [], keywords: [] });
}

/**
 * Also works without a proposal, when the model never made one: the site and the earlier steps say something.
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
