// Drafts a first message to a person in the pool who fits.

import { parseJson } from '../../generation/generation.ts';
import { isSuppressed, type LinkedInCandidate } from '../../outreach/outreach.ts';
import { linkedinProfileAt, linkedinSlug } from '../../shared/shared.ts';
import { say } from '../common/common.ts';
import { fileDraft, judge, recordFailure, unlessModelFails } from '../prospecting/prospecting.ts';
import type { Profile } from './dossier.ts';
import { candidateFromPool } from './leads.ts';
import type { OutreachWork } from './settings.ts';
import { changeState } from './state.ts';
import { generateDraft } from './writing.ts';

/** The outcome when the model found nothing to say to a person. */
const SPEECHLESS = 'no_message';

/**
 * Returns the message's id; undefined if this person gets no message now, and `stop` if the run has to end.
 */
export async function draftQualified(
  work: OutreachWork,
  row: LinkedInCandidate,
): Promise<number | 'stop' | undefined> {
  const { agentId, outreach, kind, stateFile, store } = work;
  const lead = candidateFromPool(row);
  const { key, name } = lead;
  const profile = (parseJson(row.profile_json ?? '') ?? {}) as Partial<Profile>;
  // Some links contain an id instead of the name. The profile's own address contains the name that other
  // agents know.
  const handle = linkedinSlug(profile.profileUrl) ?? key;
  const become = outreach.updateLinkedInCandidate;
  if (outreach.hasContacted(agentId, handle, kind.platform)) {
    become(agentId, key, 'contacted');
    return undefined;
  }
  // Checked twice: the user may put the person on the list while the draft is written.
  const isListed = () => {
    if (!isSuppressed(handle, store.loadDefaults().linkedinSuppression)) return false;
    judge(work, key, 'suppressed');
    become(agentId, key, 'rejected', { reasoning: 'On your suppression list', researched: true });
    say(work, `— ${name || key}: on your suppression list, skipping.`);
    return true;
  };
  if (isListed()) return undefined;
  if (outreach.findCrossAgentContact(handle, agentId, kind.platform)) {
    judge(work, key, 'already_contacted', row.score ?? undefined);
    become(agentId, key, 'contacted');
    say(work, `— ${name || key}: already contacted by another of your agents, skipping.`);
    return undefined;
  }

  const [score, reasoning] = [row.score ?? 0, row.score_reasoning ?? ''];
  const written = await unlessModelFails(work, () => generateDraft(work, { lead, profile, reasoning }));
  if (written === 'stop') return written;
  const { actionType, draft } = written;
  const displayName = profile.name || name;
  if (!draft) {
    const mark = () => {
      judge(work, key, SPEECHLESS, score);
      become(agentId, key, 'rejected', { reasoning: 'Nothing specific to write to them about' });
      say(work, `— ${displayName || key}: nothing specific to write to them about, skipping.`);
    };
    const kind = draft === undefined ? 'text' : 'silence';
    const undo = () => become(agentId, key, 'qualified');
    return recordFailure(work, key, kind, mark, undo) === 'stop' ? 'stop' : undefined;
  }

  if (isListed()) return undefined;

  const { degree, messageAvailable } = profile;
  const profileUrl = linkedinProfileAt(profile.profileUrl) ?? lead.profileUrl;
  outreach.upsertProspect({
    handle,
    prospectKey: handle,
    platform: kind.platform,
    displayName,
    score,
    profileUrl,
    profile: { ...profile, sourceHook: lead.hook },
    scoreReasoning: reasoning,
    dmOpen: actionType === 'direct_message',
  });
  const messageId = fileDraft(work, {
    handle,
    text: draft,
    score,
    reasoning,
    more: {
      actionType,
      profileUrl,
      relationshipSnapshot: { degree, messageAvailable },
      sourceType: lead.sourceType,
      sourceUrl: lead.sourceUrl,
      sourceContext: lead.hook,
    },
    entry: { displayName, actionType },
    alsoRecord: (id) => outreach.markLinkedInCandidateDrafted(agentId, key, id),
  });
  changeState(stateFile, (state) => {
    state.draftedToday++;
  });
  return messageId;
}
