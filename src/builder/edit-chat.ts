// Changing an agent in a conversation. Nothing is changed here: the page shows the proposed changes, and the
// user decides.

import {
  BROKEN_PROPOSAL,
  CONVERSATION_MS,
  formatFeedbackForPrompt,
  getFeedbackContext,
  type Llm,
  loadMemory,
  nonEmptyAnswer,
  readBlock,
  readQuickReplies,
  turnsOf,
} from '../generation/generation.ts';
import {
  type Agent,
  type AgentEditTurn,
  type AutomationOperation,
  type Handler,
  messageOf,
  normalizePlatform,
  type ScheduleCatalog,
} from '../shared/shared.ts';
import { findAgent, type Host } from '../store/store.ts';
import { cadenceAsSchedule, readPatch } from './edit-patch.ts';
import { buildEditPrompt, snapshotOf } from './edit-prompt.ts';

export interface Schedules {
  getCatalog(agentId?: string | null): ScheduleCatalog;
  /** Checks the operations without running them. Throws a message about what is wrong. */
  validateOperations(operations: AutomationOperation[]): unknown;
}

const LONGEST_ANSWER = 1_100;

export function editChat(
  host: Pick<Host, 'store' | 'session'>,
  { llm, schedules }: { llm: Llm; schedules: Schedules },
): Handler<'agent-edit-chat'> {
  const { store, session } = host;
  return async ({ agentId, history }) => {
    const agent = findAgent(store, agentId);
    if (!agent) return { ok: false, error: 'Agent not found' };
    try {
      // One catalog serves both the prompt and the returned turn, so the ids and revisions in a
      // proposal refer to the same state that the page receives.
      const catalog = schedules.getCatalog();
      const prompt = buildEditPrompt(agent, { catalog, feedback: feedbackOn(agent) });
      const wishes = {
        provider: 'tarvo-ai',
        maxTokens: LONGEST_ANSWER,
        timeoutMs: CONVERSATION_MS,
        agentId,
      };
      const turns = turnsOf(history);
      const answer = await llm(
        [{ role: 'system', content: prompt }, ...turns],
        session.withTarvoAi(wishes, 'edit_chat'),
      );
      // Only the latest user turn can open the schedule. Without one the text is empty, and
      // viewAskedFor finds nothing in it.
      const asked = turns.findLast(({ role }) => role === 'user')?.content;
      return {
        ok: true,
        ...read(nonEmptyAnswer(answer), agent, String(asked ?? '')),
        automationCatalog: catalog,
      };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  };

  function feedbackOn({ id, platform }: Agent): string {
    try {
      const memory = loadMemory(store.getMemoryFile(id));
      return formatFeedbackForPrompt(getFeedbackContext(memory, normalizePlatform(platform)));
    } catch {
      return ''; // the agent can still be changed without it
    }
  }

  // Peels the blocks off one after the other: each step works on the rest that the previous one
  // left, and what remains after the quick replies is the text for the user. Starting again from
  // the raw answer would bring the earlier blocks back into the reply.
  function read(answer: string, agent: Agent, asked: string): Omit<AgentEditTurn, 'automationCatalog'> {
    const settings = readBlock(answer, 'AGENT_PATCH', Object.keys(snapshotOf(agent)));
    const changes = readBlock(settings.rest, 'AUTOMATION_CHANGES');
    const view = readBlock(changes.rest, 'AUTOMATION_VIEW');
    const { reply, quickReplies } = readQuickReplies(view.rest);
    const { patch, leftOut } = readPatch(agent, settings.value);
    const { operations: listed } = (changes.value ?? {}) as { operations?: AutomationOperation[] };
    // Small models add an empty list of schedule changes to every answer, and write a new cadence as a
    // setting instead.
    const cadence = cadenceAsSchedule(agent, settings.value);
    // The model's own operations win; the cadence counts only without them. For a recurring
    // schedule on a platform other than reddit-post, a postFreqHrs of 2 becomes an
    // update_recurring with frequencyMinutes 120, and readPatch keeps the field out of the patch.
    const operations = Array.isArray(listed) && listed.length > 0 ? listed : cadence ? [cadence] : [];
    const proposal = operations.length > 0 ? { operations } : null;
    const isBroken = settings.isBroken || changes.isBroken;
    // A view from the model comes first. The guess from the question is made only when nothing is
    // proposed.
    const shown = readView(view.value) ?? (patch || proposal ? null : viewAskedFor(asked, agent.id));
    const problem = proposal && problemOf(proposal.operations);
    // Quick replies are dropped beside a patch or a valid schedule proposal, which the user
    // answers with Apply instead.
    const isChange = Boolean(patch || (proposal && !problem));
    // The model's text may describe a proposal that is withheld here, so the reason takes its
    // place. A patch from the same answer is still offered.
    const said = problem ? `I couldn't create a safe schedule proposal yet: ${problem}` : reply;
    return {
      reply: [said, leftOut, isBroken && BROKEN_PROPOSAL].filter(Boolean).join('\n\n'),
      patch,
      automationChanges: proposal && !problem ? { operations: proposal.operations } : null,
      automationView: shown,
      quickReplies: isChange ? [] : quickReplies,
    };
  }

  function problemOf(operations: AutomationOperation[]): string | undefined {
    try {
      schedules.validateOperations(operations);
      return undefined;
    } catch (error) {
      return messageOf(error);
    }
  }
}

function readView(value: unknown): AgentEditTurn['automationView'] {
  if (!value || typeof value !== 'object') return null;
  const { agentIds } = value as { agentIds?: unknown };
  // An empty list stands for every agent with a schedule, and a missing or malformed list is read
  // the same way.
  return { agentIds: Array.isArray(agentIds) ? agentIds.filter((id) => typeof id === 'string') : [] };
}

/** Opens the schedule if the user asked to see it, since models forget to. */
function viewAskedFor(question: string, agentId: string): AgentEditTurn['automationView'] {
  const asks = /\b(show|list|what|when|which)\b/i.test(question);
  const aboutSchedules = /\b(schedule|automation|running|next run)\b/i.test(question);
  // Both patterns must match: "What is the next run?" opens this agent's schedule, "Show the
  // schedule of all agents" gives the empty list, and "What is your name?" opens none.
  if (!asks || !aboutSchedules) return null;
  return { agentIds: /\ball\b/i.test(question) ? [] : [agentId] };
}
