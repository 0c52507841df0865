// Routes for agents: listing, creating, changing and running them.

import { type Agent, messageOf, readsSetting, runMode } from '../../shared/shared.ts';
import { configRevision, type Host } from '../../store/store.ts';
import { getAgentOr404, getEditableAgentOr409 } from '../agents-by-id.ts';
import { newDrafts } from '../drafts/drafts.ts';
import { createNext, withNext } from '../next.ts';
import {
  API_VERSION,
  type Input,
  type ManagementServices,
  type Route,
  type RouteAnswer,
  RouteError,
  route,
  trim,
} from '../route.ts';
import { agentDetail } from './detail.ts';
import { buildEditContext } from './edit-context.ts';
import { createEdits } from './edits.ts';
import { effectiveSearchTerms, effectiveTargeting } from './effective.ts';
import { guideTo } from './guide.ts';
import { buildAgentConfig } from './new-agent.ts';
import { MCP_AGENT_FIELDS } from './patch.ts';
import { watchedProfileRoutes } from './watched-profiles.ts';

export { buildBusinessProfile } from './business-profile.ts';

/**
 * Goes as setupNote with each listed agent that has isDraft set, so a program can tell in advance
 * why getEditableAgentOr409 would refuse to edit it.
 */
const IN_SETUP =
  'Setup is still in progress in the Tarvo AI app. Configuration is incomplete, this agent never runs, and editing it is refused until setup is finished or discarded.';

/**
 * Part of the answer only when a creation has succeeded. Failed creations return their error
 * without it.
 */
const NEXT_STEPS = [
  'The agent was created ready but paused. Review the configuration before enabling its scheduler.',
  'Connect or log into the matching platform account before the first run.',
  'Creation did not run the agent, generate drafts, publish, or send anything.',
];

/**
 * The edits and next helpers are created once here and shared by the handlers in the table.
 * Handlers report trouble in two ways: they throw a RouteError with an HTTP status, or return an
 * answer with ok set to false.
 */
export function agentRoutes(host: Host, services: ManagementServices): Route[] {
  const { store } = host;
  const { invoke } = services;
  const edits = createEdits(host, services);
  const next = createNext(store, services);

  // Serves both the edit-context route and createAgent, so a new agent is answered in the same
  // form as an existing one. An unknown id throws the 404 before any login check starts.
  const inspect = async (agentId: string) => {
    const agent = await agentDetail(store, services, getAgentOr404(store, agentId));
    // Read again, since the agent may have changed during the login check.
    const latest = getAgentOr404(store, agentId);
    // Chosen from the second reading, so that the field list and the edit context describe the
    // same state of the agent.
    const fields = MCP_AGENT_FIELDS.filter((name) => readsSetting(latest, name));
    return { agent, editContext: buildEditContext(store, latest, fields) };
  };

  // Also serves the instagram-dm route, which sets platform after spreading the body, so a
  // platform sent by the caller is overwritten there.
  async function createAgent(body: Input): Promise<RouteAnswer> {
    // Declared outside the try so that only building the configuration is caught. Errors thrown by
    // invoke or inspect further down still reach the caller.
    let config: ReturnType<typeof buildAgentConfig>;
    try {
      // Runs before invoke, so a body that is rejected here creates no agent.
      config = buildAgentConfig(body, store.loadDefaults().ai ?? {});
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
    const created = await invoke('complete-onboarding', config);
    // A refusal is passed on unchanged, and nothing is logged for it.
    if (!created.ok) return created;
    const { agentId, agent } = created;
    // The mode is read from the agent that was made, not from the request. The warning does not
    // stop anything, since the agent exists by now.
    if (runMode(agent) === 'publish') {
      const msg = 'Another program has made this agent, which will publish without your review.';
      host.sendLog({ level: 'warn', msg, agentId });
    }
    // inspect looks the agent up in the store by its id, so it must already be saved at this
    // point. Otherwise this ends in a 404 although the creation succeeded.
    return { ok: true, ...(await inspect(agentId)), nextSteps: NEXT_STEPS };
  }

  return [
    route('GET', '/v1/status', () => {
      const agents = store.loadAgents();
      // Agents in set-up are counted apart: of 5 stored agents with 2 drafts, agentCount is 3 and
      // draftCount is 2.
      const draftCount = agents.filter(({ isDraft }) => isDraft).length;
      return {
        ok: true,
        app: 'tarvo-ai',
        appVersion: host.appVersion,
        apiVersion: API_VERSION,
        agentCount: agents.length - draftCount,
        draftCount,
      };
    }),
    route('GET', '/v1/agents', () => ({ ok: true, agents: store.loadAgents().map(listed) })),
    route('POST', '/v1/agents', ({ body }) => createAgent(body)),
    route('POST', '/v1/agents/instagram-dm', ({ body }) =>
      createAgent({ ...body, platform: 'instagram-dm' }),
    ),
    route('GET', '/v1/agents/:id', async ({ segments: [id] }) => ({
      ok: true,
      agent: await agentDetail(store, services, getAgentOr404(store, id)),
    })),
    route('GET', '/v1/agents/:id/edit-context', async ({ segments: [id] }) => ({
      ok: true,
      ...(await inspect(id)),
    })),

    route('PATCH', '/v1/agents/:id', ({ segments: [id], body }) => edits.patch(id, body)),
    route('PUT', '/v1/agents/:id/voice', ({ segments: [id], body }) =>
      edits.updateAgentVoiceFields(id, body),
    ),
    route(
      'POST',
      '/v1/agents/:id/semantic/:section(identity|targeting|style|limits)',
      ({ segments: [id, section], body }) => edits.applySemanticEdit(id, section, body),
    ),
    route('POST', '/v1/agents/:id/scheduler', ({ segments: [id], body }) => edits.switchScheduler(id, body)),

    route('POST', '/v1/agents/:id/run', ({ segments: [agentId], body }) => {
      // It would be worked for another one.
      if (body.campaignId) throw new RouteError(400, 'A run cannot be limited to one campaign.');
      // Unlike the draft-run route below, this does not ask for waitUntilComplete.
      return withNext(invoke('run-now', { agentId }), () => next.afterRun(agentId));
    }),
    /** Answers when the run has ended. Its drafts always wait for review. */
    route('POST', '/v1/agents/:id/reddit-post/draft-run', async ({ segments: [agentId] }) => {
      // The checks go from general to specific: 404 for an unknown agent, 409 for one in set-up,
      // then 400 for another platform. All of them come before the run starts.
      if (getEditableAgentOr409(store, agentId).platform !== 'reddit-post') {
        throw new RouteError(
          400,
          'This run tool only supports Reddit Post agents because they always stop at review drafts.',
        );
      }
      // The run is handed over as a function, so it does not start until newDrafts calls it.
      // waitUntilComplete is what allows the answer to say completed.
      const drafts = await newDrafts(store, services, agentId, () =>
        invoke('run-now', { agentId, waitUntilComplete: true }),
      );
      return drafts.ok ? { completed: true, ...drafts } : drafts;
    }),
    ...watchedProfileRoutes(services),
  ];
}

/**
 * Uses only the stored agent and asks for no login check, which keeps long lists cheap. The
 * derived fields follow the spread, so the trimmed persona replaces the stored one, while
 * agentDetail returns the persona as stored.
 */
const listed = (agent: Agent) => ({
  ...agent,
  configRevision: configRevision(agent),
  purpose: guideTo(agent).purpose,
  effectiveSearchTerms: effectiveSearchTerms(agent),
  effectiveTargeting: effectiveTargeting(agent),
  generatedPersona: trim(agent.generatedPersona, 600),
  ...(agent.isDraft ? { setupStatus: 'draft', setupNote: IN_SETUP } : { setupStatus: 'ready' }),
});
