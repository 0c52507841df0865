// What the model is told when the user changes an agent by talking about it.

import { CLAUDE_MODELS, OPENAI_MODELS } from '../generation/generation.ts';
import {
  type Agent,
  clampInt,
  draftsCap,
  MAX_MESSAGES_A_DAY,
  type PlatformKey,
  providerOf,
  readsSetting,
  replaceableAddress,
  type ScheduleCatalog,
  SEEING_PLATFORMS,
  SETTINGS,
  type SettingFacts,
} from '../shared/shared.ts';
import { mayPatch } from './agent-rules.ts';

/**
 * The fields that the model is shown or told about by name, if the agent uses them. Being listed
 * does not make a field changeable: mayPatch decides that. Leaving a list field out has an effect
 * in edit-patch.ts, though: once the agent has entries in it, a proposed new list is refused,
 * because the model could not see the old ones.
 */
const EDITABLE =
  `personaName personaBio productDesc productUrl proofPoints offer generatedPersona signature emailTone
  allowRoleAddresses contactQualityRules goodEmailExample badEmailExample instagramHandle hashtags
  instagramSeedProfiles instagramAutoWatch instagramAuthorCooldownDays instagramMaxPostAgeDays
  instagramWatchlistMax replyTone agentGoal brandMentionMode mentionPhrase postFreqHrs postLimitPerDay
  replyLimitPerDay commentLimitPerDay commentsPerCycle perSubredditPerDay repliesPerSubredditPerDay subreddits
  inspirationUrls linkedRedditDmAgentId triggerKeywords useGlobalSearch webResearchEnabled researchGoal
  approvalMode reviewDraftCap customBaseUrl dmTone messageGoal dmKeywords instagramDiscoveryTerms
  dailyProspectGoal icpDescription dmSignature dmExample claudeModel claudeModelName openaiModel
  openaiModelName visionEnabled`.split(/\s+/);

/** The agent as the model sees it. */
export function snapshotOf(agent: Agent): Partial<Agent> {
  // Only undefined counts as not set. An empty text, 0, false or null is a stored value and stays
  // in the snapshot, so the model can see that something was switched off or emptied.
  const isSet = (name: string) => agent[name] !== undefined && readsSetting(agent, name);
  const set = EDITABLE.filter(isSet).map((name) => [name, agent[name]]);
  const snapshot: Partial<Agent> = Object.fromEntries(set);
  if (agent.platform !== 'instagram-dm') return snapshot;
  // For this platform the fields appear even when nothing is stored, with the value that stands in
  // for a missing one: a goal that is unset or 0 shows as 10, and visionEnabled is true unless it
  // was stored as false. approvalMode shows "manual" whatever is stored. Since the keys are
  // present, unsetFields does not name them, and readPatch does not treat these lists as unseen.
  return {
    ...snapshot,
    instagramHandle: agent.instagramHandle ?? '',
    instagramSeedProfiles: agent.instagramSeedProfiles ?? [],
    dmKeywords: agent.dmKeywords ?? [],
    instagramDiscoveryTerms: agent.instagramDiscoveryTerms ?? [],
    dmSignature: agent.dmSignature ?? '',
    dmExample: agent.dmExample ?? '',
    dailyProspectGoal: clampInt(agent.dailyProspectGoal || 10, 10, 1, MAX_MESSAGES_A_DAY),
    reviewDraftCap: draftsCap(agent),
    approvalMode: 'manual',
    visionEnabled: agent.visionEnabled !== false,
  };
}

export function buildEditPrompt(
  agent: Agent,
  { catalog, feedback, now = new Date() }: { catalog: ScheduleCatalog; feedback: string; now?: Date },
): string {
  // The general rules come first, then those that depend on this agent's settings, provider and
  // platform. Each entry becomes one "- " line of the prompt, so a rule with several lines has to
  // indent its own continuation.
  const rules = [
    ...COMMON_RULES,
    ...unsetFields(agent),
    ...allowedValues(agent),
    ...modelRules(agent),
    ...kindRules(agent),
    'Never invent fields. Be precise.',
  ];
  // The snapshot and the catalog go in as JSON, so the model can copy field names, ids and
  // revisions literally. The feedback section, heading included, disappears when the feedback is
  // empty.
  return `You are Tarvo AI's agent-editor. The user wants to tweak an existing agent via chat.

Current agent on platform "${agent.platform}":
${JSON.stringify(snapshotOf(agent), null, 2)}
Current automation schedules for every agent (timestamps are Unix milliseconds):
${JSON.stringify(catalog, null, 2)}
Current local date/time: ${longDate(now)}${feedback ? `\n\nRecent user feedback on this agent:\n${feedback}` : ''}

Rules:
${rules.map((rule) => `- ${rule}`).join('\n')}`;
}

function longDate(now: Date): string {
  // The weekday lets the model work out wishes such as "next Friday". The offset, in a form like
  // GMT+02:00, relates the local time to the Unix milliseconds of the catalog.
  const text = now.toLocaleString('en-US', {
    weekday: 'long',
    year: 'numeric',
    month: 'long',
    day: 'numeric',
    hour: '2-digit',
    minute: '2-digit',
    second: '2-digit',
    timeZoneName: 'longOffset',
  });
  // The name of the zone is added because an offset alone does not tell when the clocks change.
  // Both come from the zone of the machine that runs this code.
  return `${text} (${Intl.DateTimeFormat().resolvedOptions().timeZone})`;
}

/**
 * Sent for every platform. The block names here are a contract with edit-chat.ts, which looks for
 * AGENT_PATCH, AUTOMATION_CHANGES and AUTOMATION_VIEW by exactly these names, and reads the
 * schedule changes from the key "operations". Renaming one on one side only would leave the block
 * unread. The operation types and their fields must likewise fit what validateOperations accepts,
 * or the user gets its objection instead of a proposal.
 */
const COMMON_RULES = [
  'Reply in 1-3 short sentences.',
  'QUICK REPLIES: when you ask a question or offer a suggestion that the user can accept (that is, on a turn without a patch), append at the very end a <QUICK_REPLIES> block with a JSON list of 2 to 4 very short tappable answers, each at most 24 characters, the first being the affirmative or recommended one. Example: <QUICK_REPLIES>["Yes, do it", "Something else"]</QUICK_REPLIES> No such block on a turn that emits a patch.',
  'When you understand a change, emit <AGENT_PATCH>{"field": newValue, "otherField": newValue}</AGENT_PATCH> containing ONLY the fields that should change. Use the same field names as above.',
  'A patch is a proposal: nothing changes before the user clicks Apply. Say what you propose, never that it is done.',
  `Scheduling is managed separately from AGENT_PATCH. For a scheduling change emit <AUTOMATION_CHANGES>{"operations": [...]}</AUTOMATION_CHANGES> with these operation types and their required fields:
  · create_recurring: agentId, schedule {frequencyMinutes, daysOfWeek (0 = Sunday to 6 = Saturday), startTime "HH:mm", endTime "HH:mm", enabled}
  · update_recurring: agentId, scheduleId, expectedRevision, schedule {the same fields}
  · create_temporary_window: agentId, schedule {startsAt, endsAt, frequencyMinutes, enabled}
  · update_temporary_window: agentId, scheduleId, expectedRevision, schedule {the same fields}
  · pause_schedule, resume_schedule, cancel_schedule: agentId, scheduleId, expectedRevision
  · cancel_occurrence: agentId, runId
  · start_continuous: agentId, frequencyMinutes
  · pause_all: agentId`,
  'Always use explicit agentId values from the catalog. Use the current agent unless the user clearly names another agent.',
  'Convert relative dates such as "tonight" with the local date and time above. When the target, date or time is ambiguous, ask one short question instead of emitting changes.',
  'Answer a read-only schedule question from the catalog, without AUTOMATION_CHANGES, and add <AUTOMATION_VIEW>{"agentIds": ["..."]}</AUTOMATION_VIEW>; an empty agentIds list shows every agent with a schedule.',
  'Never claim a scheduling change was applied. Explain the proposed configuration briefly; the user must click Apply.',
  'No scheduling fields in AGENT_PATCH. Emit both kinds of block only when the user explicitly asks for both kinds of change.',
  'Automation has two independent axes. AUTOMATION_CHANGES control WHEN an agent runs. AGENT_PATCH controls WHAT a run produces, through approvalMode: "auto" publishes live, "manual" saves a draft to the Actions tab for review. Changing approvalMode never starts, stops, pauses or alters a schedule; a review agent runs on the same cadence as an automatic one.',
  'Never change the posting mode through AUTOMATION_CHANGES, nor timing through AGENT_PATCH. "Stop posting automatically, let me review first" is AGENT_PATCH {"approvalMode": "manual"}, not a pause or a cancellation.',
  'reviewDraftCap (an AGENT_PATCH field, 1-50, default 10) caps how many unreviewed drafts accumulate before a manual agent pauses drafting.',
  'twitter-dm, instagram-dm, reddit-dm, linkedin-outreach and email-outreach agents are always review-first; their approvalMode cannot be changed and their schedule only controls how often they research.',
  'reddit-post is review-first too. Its recurring automation runs daily or weekly only, never hourly. When the user wants a faster cadence, explain the limit and suggest Run now for an extra research and draft cycle; never propose an hourly schedule for it.',
  'If the user is just asking a question, answer it without a patch.',
  'Never change platform, id, aiProvider, or anything that neither the snapshot above nor these rules name.',
];

/** The snapshot holds only what is set, but the user may want more. */
function unsetFields(agent: Agent): string[] {
  const settings: Record<string, SettingFacts> = SETTINGS[agent.platform];
  const seen = snapshotOf(agent);
  // A name is offered only if the snapshot lacks it, the platform has the setting, the chat may
  // change it and this agent reads it. The last rule in COMMON_RULES forbids fields that neither
  // the snapshot nor the rules name, so without this line the model could not fill in an unset
  // field. A field stored as null is in the snapshot and is not repeated here.
  const names = EDITABLE.filter(
    (name) => !(name in seen) && name in settings && mayPatch(agent, name) && readsSetting(agent, name),
  );
  return names.length > 0 ? [`These fields are not set yet, and can be: ${names.join(', ')}.`] : [];
}

/** The values that settings can have. Any other value would count as not set. */
function allowedValues({ platform }: Agent): string[] {
  const settings: Record<string, SettingFacts> = SETTINGS[platform];
  const lines = EDITABLE.flatMap((name) => {
    // A name that this platform lacks falls back to an empty object, and a setting without fixed
    // options adds nothing, since flatMap drops the empty list. With the options "a" and "b", a
    // setting x is listed as x: "a" | "b".
    const { options } = settings[name] ?? {};
    return options ? `${name}: ${options.map((option) => `"${option}"`).join(' | ')}` : [];
  });
  return lines.length > 0 ? [`These fields take one of the listed values. ${lines.join('; ')}.`] : [];
}

function modelRules({ aiProvider }: Agent): string[] {
  // Whether the provider has an address that customBaseUrl can replace. The rule about the field
  // is sent in both cases; for other providers a sentence is added that forbids setting it.
  const isDirect = replaceableAddress(providerOf(aiProvider)) !== undefined;
  const ownEndpoint = `customBaseUrl applies only when the provider is OpenAI or Claude: it points the agent at an OpenAI- or Anthropic-compatible endpoint (Groq, Together, Azure, LiteLLM, a private proxy). When the user asks to "use my Groq/Together/Azure/LiteLLM endpoint" or gives a custom URL, patch customBaseUrl to that full URL, such as https://api.example.com/openai/v1 or https://proxy.example.com/anthropic. An empty text reverts to the official endpoint.`;
  return [
    isDirect
      ? ownEndpoint
      : `${ownEndpoint} This agent does NOT use OpenAI/Claude, so do not set customBaseUrl.`,
    modelSwitch(aiProvider),
  ];
}

function modelSwitch(provider: Agent['aiProvider']): string {
  // Each model starts on a new indented line, so that the list stays within its one "- " rule.
  const listed = (models: typeof CLAUDE_MODELS) =>
    models.map(({ id, name }) => `\n  · ${name} → ${id}`).join('');
  if (provider === 'claude') {
    // The id and the display name are requested together, because a patch with only one of them
    // would leave the two naming different models. The ids for the casual names are written into
    // the text, while the list at the end comes from CLAUDE_MODELS, so a change of that list needs
    // a matching change here.
    return `The user may ask to switch the Claude model ("use Sonnet", "switch to Opus", "go back to Haiku"). Patch claudeModel (the API id) and claudeModelName (the display name) together, chosen from these valid models. Map casual names to the best match: "sonnet" → claude-sonnet-4-6, "opus" → claude-opus-4-8, "haiku" → claude-haiku-4-5. Confirm the change briefly. Never change the provider.${listed(CLAUDE_MODELS)}`;
  }
  if (provider === 'openai') {
    // Unlike the rule for Claude, this one lets the model pass on an id that is not in the list,
    // exactly as the user wrote it.
    return `The user may ask to switch the OpenAI model ("use gpt-4o", "switch to 4.1", "use o4-mini"). Patch openaiModel (the API id) and openaiModelName (the display name) together, chosen from these valid models. If the user names a model not listed, use the exact id they give. Confirm the change briefly. Never change the provider.${listed(OPENAI_MODELS)}`;
  }
  return "The model cannot be changed from this chat for this agent's provider; tell the user to use the agent's AI settings to change provider/model.";
}

/**
 * The platforms whose messages end with dmSignature. Building the set from PlatformKey lets the
 * type checker catch a misspelt name, while the wider type allows a lookup with any string.
 * email-outreach is absent, since its sign-off is the field `signature`.
 */
const SIGNS_MESSAGES: ReadonlySet<string> = new Set<PlatformKey>(['twitter-dm', 'instagram-dm', 'reddit-dm']);

/**
 * The first two branches exclude each other; the later conditions add to them. An instagram-dm
 * agent, for example, gets the voice rule, the sign-off rule and its own rule, and also the one
 * about pictures if SEEING_PLATFORMS has it.
 */
function kindRules({ platform, dmSignature }: Agent): string[] {
  const rules: string[] = [];
  if (platform === 'email-outreach') {
    rules.push(
      'This is a reusable Business Profile, not a runnable agent. Never propose automation or scheduling changes for it.',
      'Which field holds what: personaName is the business or product name, productDesc what the business does, productUrl its website, proofPoints evidence, offer the default offer, generatedPersona voice and style, signature the e-mail sign-off, emailTone the default tone, contactQualityRules prospect-quality guidance, allowRoleAddresses the generic-inbox fallback, goodEmailExample and badEmailExample explicit writing anchors.',
      'Open by asking what the user wants to modify. Do not suggest turning this profile into an agent.',
    );
  } else {
    // These fields are derived from personaBio and productDesc, so the model is pointed to their
    // sources. A wish for a friendlier tone should arrive as a patch of personaBio.
    rules.push(
      'The voice profile (generatedPersona), topics and keywords cannot be edited directly. They are regenerated automatically when personaBio or productDesc changes, so patch a wish to change voice, tone or topics into personaBio or productDesc.',
    );
  }
  if (SIGNS_MESSAGES.has(platform)) {
    // The doubled backslash puts a literal \n into the prompt, which is how a line break has to be
    // written inside the JSON of a patch. The request to propose a signature is added while none
    // is stored, and an empty one counts as none; it disappears from the prompt once a signature
    // is saved.
    rules.push(
      `dmSignature is the exact sign-off block placed at the end of every DM, for example "Cheers,\\nMaya\\nbuilding a booking tool for vets". It is not the user's handle. For a wish such as "sign off as…" or "end my DMs with…" patch it to that literal text. Without one DMs end with no sign-off and no name; never invent one. An empty text removes it. dmExample is a full sample DM written by the user, whose voice, greeting and sign-off style the agent mimics without copying; when the user pastes an example or says "write DMs like this", patch it.${dmSignature ? '' : ' This agent has NO dmSignature: in your first reply tell the user that their DMs have no sign-off, propose a specific signature from their name or product (such as "happy building, <name>") and patch it only once the user confirms. Also ask for an example DM to match.'}`,
    );
  }
  if (platform === 'instagram-dm') {
    rules.push(
      "dmKeywords are user-editable cold-discovery topic phrases that also guide fit scoring. At run time they become instagramDiscoveryTerms, with the generated icpProfile.searchKeywords as the fallback when they are empty. Keep 3-6 useful human-readable phrases so discovery still works without recent engagement or curated profiles. instagramSeedProfiles is the agent's explicit curated fallback list (handles without the @, never invented). instagramHandle is the founder account the agent runs as. This agent is always review-first. Never patch approvalMode. Keep dailyProspectGoal between 1 and 25.",
    );
  }
  // Tied to the platform and not to the current value, so that the model can switch pictures on as
  // well as off.
  if (SEEING_PLATFORMS.has(platform)) {
    rules.push(
      'visionEnabled controls whether the model also gets a picture of posts that show one, before it writes. It works only on vision-capable models and uses more tokens when on. Patch it for wishes such as "turn off/on post images", "stop looking at images" or "use vision".',
    );
  }
  return rules;
}
