// Changes to an agent. A program must send the revision of the agent that it has read, so that it cannot
// overwrite later changes.

import { isDeepStrictEqual } from 'node:util';
import { patchedNames } from '../../builder/builder.ts';
import {
  type Agent,
  type AgentPatch,
  instagramDiscoveryTermsSource,
  messageOf,
  normalizeInstagramDiscoveryTerms,
  readsSetting,
  runMode,
  type TemporaryWindow,
  withoutEmpty,
  words,
} from '../../shared/shared.ts';
import { changeAgent, configRevision, type Host } from '../../store/store.ts';
import { getAgentOr404, getEditableAgentOr409 } from '../agents-by-id.ts';
import { createNext, plannedRuns } from '../next.ts';
import {
  type Input,
  isMissing,
  type ManagementServices,
  meantIn,
  plainIn,
  type RouteAnswer,
  refuseOthers,
} from '../route.ts';
import { effectiveBehavior, effectiveSearchTerms } from './effective.ts';
import { validateAgentPatch, whyUnused } from './patch.ts';
import { mapSemanticChanges, type SemanticEdit } from './semantic-fields.ts';

/**
 * Accompanies an edit that was carried out although the caller sent no revision. Edits through
 * applySemanticEdit cannot get it, since they are refused without one.
 */
const UNPROTECTED =
  'Legacy edit accepted without concurrency protection. Inspect first and pass expectedRevision.';
/**
 * Counts the entries left after the empty ones are dropped. What exceeds it is cut without an
 * error.
 */
const MAX_WORDS = 30;

/** What an e-mail campaign copies from its business when it begins. */
const COPIED = words([
  'personaName personaBio productDesc proofPoints offer icpDescription messageGoal emailTone dailyDraftGoal',
  'discoverySources localSearchQueries allowRoleAddresses contactQualityRules goodEmailExample badEmailExample',
]) satisfies (keyof Agent)[] as string[];
const FOR_NEW_CAMPAIGNS =
  'This counts for new campaigns. Those that exist keep what they began with, and only the user can change them in Tarvo AI.';

/**
 * What save has to store, in two parts that take different ways: `words` goes straight to the
 * store, `patch` goes through the apply-agent-patch request.
 */
interface Change {
  /**
   * Topics and keywords. They are stored separately, because the normal request derives them from the agent's
   * voice.
   */
  words?: AgentPatch;
  /** Changes that were already validated. */
  patch: AgentPatch;
  /**
   * From the word that the caller used to the setting that stores it. Only pairs whose setting was
   * changed are reported back.
   */
  mappings?: Record<string, string>;
  /**
   * As the caller sent it, so it may be missing or of another type. save makes a string of it.
   */
  expectedRevision: unknown;
}

/**
 * Each editing method first calls checkRevision, then writes, and answers with editConfirmation,
 * whose revision the caller can use for its next edit.
 */
export function createEdits(
  { store, sendLog }: Host,
  { invoke, engine }: Pick<ManagementServices, 'invoke' | 'engine'>,
) {
  const next = createNext(store, { engine });
  /** Compares with the agent as it is stored now. Returns a refusal if the change cannot be made. */
  function checkRevision(agentId: string, expected: unknown, isRequired = false) {
    const agent = getEditableAgentOr409(store, agentId);
    const currentRevision = configRevision(agent);
    const refuse = (code: string, error: string) => ({ ok: false as const, code, currentRevision, error });
    // A missing revision is accepted unless the caller of this function requires one. A revision
    // that was sent must match in either case.
    if (isMissing(expected)) {
      return isRequired
        ? refuse(
            'inspection_required',
            'Read this agent with inspect_agent_for_editing before editing, then pass its revision as expectedRevision.',
          )
        : { ok: true as const, agent };
    }
    return plainIn(expected) === currentRevision
      ? { ok: true as const, agent }
      : refuse(
          'stale_revision',
          'Agent configuration changed since it was inspected. Inspect it again before editing.',
        );
  }

  // If the catalog cannot be read, there are no windows to pause or resume, but switching the
  // scheduler itself still works.
  const windowsOf = async (agentId: string): Promise<TemporaryWindow[]> => {
    const answer = await invoke('get-automation-catalog', agentId);
    return answer.ok ? answer.catalog.items.flatMap(({ temporary }) => temporary) : [];
  };

  // The revision sent here is that of the window, not that of the agent. The requests run one
  // after another.
  async function changeWindows(agentId: string, windows: TemporaryWindow[], action: 'pause' | 'resume') {
    for (const { id: scheduleId, revision: expectedRevision } of windows) {
      await invoke('mutate-automation-schedule', { agentId, scheduleId, action, expectedRevision });
    }
  }

  /** Also pauses the agent's one-time windows, as the window's "Pause" button does. */
  async function switchOff(agentId: string) {
    // The scheduler goes first: if it refuses to stop, the windows stay as they are.
    const answer = await invoke('stop-scheduler', agentId);
    if (!answer.ok) return answer;
    const active = (await windowsOf(agentId)).filter(({ enabled }) => enabled);
    await changeWindows(agentId, active, 'pause');
    return answer;
  }

  /**
   * Also resumes the one-time windows that were paused since the agent was. An agent that only ran in these does
   * so again, and does not start to run all the time.
   */
  async function switchOn({ id, schedulerOn, pausedAt, automationSchedule }: Agent) {
    // The time tells windows paused along with the agent from those that were off before. With
    // pausedAt 1000, a window last updated at 900 stays paused, and one updated at 1000 or later
    // is resumed. Without pausedAt, each disabled window that still has a next run counts.
    const paused = (await windowsOf(id)).filter(
      ({ enabled, nextRunAt, updatedAt }) => !enabled && nextRunAt && updatedAt >= (pausedAt ?? 0),
    );
    // The scheduler must be off, with no pause time and no schedule stored, and at least one
    // window must be waiting. Then start-scheduler is not called, so schedulerOn stays false,
    // which switchScheduler relies on below.
    const isOneTimeOnly = paused.length > 0 && !schedulerOn && !pausedAt && !automationSchedule;
    const answer = isOneTimeOnly ? { ok: true as const } : await invoke('start-scheduler', id);
    // If the scheduler was already on, the paused windows are left alone.
    if (answer.ok && !schedulerOn) await changeWindows(id, paused, 'resume');
    return answer;
  }

  // Reads the agent again, so that revision and behavior describe the state after the write and
  // not the copy that was checked.
  function editConfirmation(agentId: string, changed: string[], mappings: object = {}, more: object = {}) {
    const agent = getAgentOr404(store, agentId);
    return {
      ok: true,
      changed,
      mappings,
      revision: configRevision(agent),
      effectiveBehavior: effectiveBehavior(store, agent),
      agent,
      ...more,
    };
  }

  /**
   * There must be no `await` between the check of the agent and this call, or the agent could change in
   * between.
   */
  async function save(
    agent: Agent,
    { words = {}, patch, mappings = {}, expectedRevision }: Change,
  ): Promise<RouteAnswer> {
    const changed = Object.keys(words);
    // Stays undefined when the caller sent none, so the request below then goes out without a
    // revision too.
    let revision = isMissing(expectedRevision) ? undefined : String(expectedRevision);
    if (changed.length > 0) {
      const saved = changeAgent(store, agent.id, () => words);
      // The write above is our own and can move the revision. The request below must carry the new
      // one, or it could be taken for a stale edit. A caller without a revision does not gain one
      // here.
      revision &&= configRevision(saved);
    }
    let handlerWarning: string | null = null;
    if (Object.keys(patch).length > 0) {
      const answer = await invoke('apply-agent-patch', {
        agentId: agent.id,
        patch,
        expectedRevision: revision,
      });
      if (!answer.ok) return answer;
      // `agent` is still the copy from before the change, so this notices only the step from
      // review to publish, not an agent that published already.
      if (runMode(agent) === 'review' && runMode(answer.agent) === 'publish') {
        const msg = 'Another program has set this agent to publish without your review.';
        sendLog({ level: 'warn', msg, agentId: agent.id });
      }
      handlerWarning = answer.warning;
      changed.push(...patchedNames(agent, patch));
    }
    // Finds settings that were asked for but did not change. If 5 was sent and 3 is stored, the
    // name is listed; if 5 is stored already, it is not, because programs may send back what they
    // read. Falsy values are not listed either.
    const fixed = Object.entries(patch).flatMap(([name, value]) =>
      value && !changed.includes(name) && !isDeepStrictEqual(value, agent[name]) ? name : [],
    );
    const notes = [
      handlerWarning,
      fixed.length > 0 && `Not changed, since this kind of agent has it fixed: ${fixed.join(', ')}.`,
      agent.platform === 'email-outreach' &&
        changed.some((name) => COPIED.includes(name)) &&
        FOR_NEW_CAMPAIGNS,
    ].filter(Boolean);
    // Drops the words whose setting did not change, so that the answer does not claim an edit that
    // had no effect.
    const made = Object.entries(mappings).filter(([, name]) => changed.includes(name));
    return editConfirmation(agent.id, changed, Object.fromEntries(made), {
      warning: warningFor(expectedRevision),
      handlerWarning: notes.length > 0 ? notes.join(' ') : undefined,
    });
  }

  return {
    async patch(agentId: string, body: Input): Promise<RouteAnswer> {
      // Without a `patch` key the whole body is the patch, and the edit counts as one without a
      // revision.
      const { patch, expectedRevision } = 'patch' in body ? body : { patch: body };
      const checked = checkRevision(agentId, expectedRevision);
      if (!checked.ok) return checked;
      const validated = validateAgentPatch(meantIn(patch), checked.agent);
      // Everything since checkRevision is synchronous, as save requires.
      return validated.ok ? save(checked.agent, { patch: validated.patch, expectedRevision }) : validated;
    },

    async applySemanticEdit(agentId: string, section: string, body: Input): Promise<RouteAnswer> {
      const { changes, expectedRevision } = body;
      const checked = checkRevision(agentId, expectedRevision, true);
      if (!checked.ok) return checked;
      const { agent } = checked;
      let edit: SemanticEdit;
      try {
        // A change that cannot be mapped throws. The caller gets the message as a refusal, and
        // nothing has been stored yet.
        edit = mapSemanticChanges(section, agent, meantIn(changes));
      } catch (error) {
        return { ok: false, error: messageOf(error) };
      }
      // Topics and keywords skip validateAgentPatch and become `words`. From keywords and dmTone,
      // for example, only dmTone is validated.
      const { topics, keywords, ...others } = edit.patch;
      const isRest = Object.keys(others).length > 0;
      const validated = isRest ? validateAgentPatch(others, agent) : { ok: true as const, patch: {} };
      if (!validated.ok) return validated;
      // Undefined entries must go, since save counts each key of `words` as changed.
      const words = given({ topics, keywords });
      return save(agent, { words, patch: validated.patch, mappings: edit.mappings, expectedRevision });
    },

    updateAgentVoiceFields(agentId: string, body: Input): RouteAnswer {
      const checked = checkRevision(agentId, body.expectedRevision);
      if (!checked.ok) return checked;
      const { agent } = checked;
      const words = meantIn({ topics: body.topics, keywords: body.keywords });
      const topics = wordsIn(words.topics);
      const keywords = wordsIn(words.keywords);
      // An empty array is truthy and so counts as provided. Only when neither value is a usable
      // list is the call refused.
      if (!topics && !keywords)
        return { ok: false, error: 'Provide topics and/or keywords as string arrays' };
      refuseOthers(body, 'topics', 'keywords', 'expectedRevision');
      // These two kinds search with dmKeywords. For an X DM agent, `keywords` is therefore stored
      // as dmKeywords, and the mappings in the answer say so.
      const name = /^(twitter|instagram)-dm$/.test(agent.platform) ? 'dmKeywords' : 'keywords';
      // Programs also send back what the agent has stored.
      const isUnused = (setting: string, wanted: string[] = []) =>
        wanted.length > 0 && !readsSetting(agent, setting) && !isDeepStrictEqual(wanted, agent[setting]);
      // An empty list, or one equal to the stored one, passes even if the agent does not read the
      // setting. Topics are checked first, so they are named when both are unused.
      const unused = isUnused('topics', topics) ? 'topics' : isUnused(name, keywords) ? name : undefined;
      if (unused) return { ok: false, error: whyUnused(agent, unused) };
      const terms =
        keywords && agent.platform === 'instagram-dm' ? normalizeInstagramDiscoveryTerms(keywords) : keywords;
      // An explicit instagramDiscoveryTerms list wins over dmKeywords. While it is in force, the
      // new terms must be written there too, or the agent would go on searching with the old ones.
      const isHidden =
        agent.platform === 'instagram-dm' &&
        instagramDiscoveryTermsSource(agent) === 'instagramDiscoveryTerms';
      const changes = given({ topics, [name]: terms });
      const saved = changeAgent(store, agentId, () => ({
        ...changes,
        ...(terms && isHidden && { instagramDiscoveryTerms: terms }),
      })) as Agent;
      return editConfirmation(
        agentId,
        Object.keys(changes),
        { topics: 'topics', keywords: name },
        {
          topics: saved.topics,
          keywords: saved[name],
          effectiveSearchTerms: effectiveSearchTerms(saved),
          warning: warningFor(body.expectedRevision),
        },
      );
    },

    async switchScheduler(agentId: string, body: Input): Promise<RouteAnswer> {
      const checked = checkRevision(agentId, body.expectedRevision);
      if (!checked.ok) return checked;
      refuseOthers(body, 'on', 'expectedRevision');
      if (!isMissing(body.on) && typeof body.on !== 'boolean') {
        return { ok: false, error: 'on must be true or false' };
      }
      // Only a literal true switches on. A missing `on` takes the other branch and switches off.
      const answer = await (body.on === true ? switchOn(checked.agent) : switchOff(agentId));
      if (!answer.ok) return answer;
      const warning = warningFor(body.expectedRevision);
      const agent = getAgentOr404(store, agentId);
      const sentence = next.afterScheduler(agent, plannedRuns(store, agentId));
      // Asked to switch on, yet the scheduler is still off: switchOn has only resumed one-time
      // windows.
      const isOneTimeOnly = body.on === true && !agent.schedulerOn;
      return editConfirmation(
        agentId,
        ['schedulerOn'],
        { on: 'schedulerOn' },
        { warning, next: isOneTimeOnly ? `${sentence} ${AGAIN}` : sentence },
      );
    },
  };
}

/**
 * A second request does start the scheduler, because the resumed windows are no longer paused and
 * switchOn then finds none waiting.
 */
const AGAIN =
  'It had only run at such times before. Switch it on once more only if the user wants it to run all the time.';

const warningFor = (revision: unknown) => (isMissing(revision) ? UNPROTECTED : undefined);

/**
 * Removes only undefined. Null and empty lists stay, since they can be meant as values.
 */
const given = (changes: AgentPatch): AgentPatch =>
  Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== undefined));

/**
 * One object among the entries makes the whole list invalid, instead of being skipped. Of 32
 * entries with two empty ones, the other 30 are kept.
 */
function wordsIn(value: unknown): string[] | undefined {
  const isList = Array.isArray(value) && !value.some((entry) => typeof entry === 'object' && entry !== null);
  return isList ? withoutEmpty(value).slice(0, MAX_WORDS) : undefined;
}
