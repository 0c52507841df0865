// How often the agent runs: the choices, the current schedule, and what is stored.

import {
  type Agent,
  type AutomationSchedule,
  type OnboardingConfig,
  platformFacts,
} from '../../../shared/shared.ts';

/** `kept` means that a finished agent keeps its schedule. */
export type Cadence = 'kept' | '0.33' | '1' | '2' | '5' | '24' | '168' | 'manual';

export interface ScheduleChoice {
  cadence: Cadence;
  /** The local time of the run, for one run a day or a week. */
  time: string;
  /** The weekday of the run, for one run a week; 0 is Sunday. */
  day: number;
}

const CADENCES: [value: Cadence, name: string][] = [
  ['0.33', 'Every 20 min'],
  ['1', 'Every hour'],
  ['2', 'Every 2 hrs'],
  ['5', 'Every 5 hrs'],
  ['24', 'Once daily'],
  ['168', 'Once weekly'],
  ['manual', 'Manual runs'],
];

/** The default choice. */
export const USUAL_HOURS = 2;

const isPost = ({ platform }: OnboardingConfig) => platform === 'reddit-post';

/** Founder posts are published at most once a day. */
export const cadencesOf = (agent: OnboardingConfig) =>
  CADENCES.filter(([value]) =>
    isPost(agent) ? value === '24' || value === '168' || value === 'manual' : value !== '168',
  );

/** The initial choice: `kept` for a finished agent, or else that of the draft, or else the default. */
export function presentChoice(agent: OnboardingConfig): ScheduleChoice {
  const { automationSchedule: rule, postFreqHrs, dailyRunTime, onboardingComplete } = agent;
  const more = { time: dailyRunTime || rule?.startTime || '09:00', day: 1 };
  if (onboardingComplete) return { cadence: 'kept', ...more };
  if (isPost(agent)) {
    const isWeekly = rule?.daysOfWeek?.length === 1;
    return { cadence: isWeekly ? '168' : '24', time: more.time, day: rule?.daysOfWeek?.[0] ?? 1 };
  }
  const hours = postFreqHrs || USUAL_HOURS;
  // An interval without its own choice, such as four hours, is shown as the next slower one.
  const [cadence] = cadencesOf(agent).find(([value]) => Number(value) >= hours) ?? ['24'];
  return { cadence: cadence as Cadence, ...more };
}

/** The settings that follow from the choice; empty if the agent keeps its schedule. */
export function scheduleSettings(
  agent: OnboardingConfig & { agentId: string },
  { cadence, time, day }: ScheduleChoice,
  now = Date.now(),
): Partial<Agent> {
  if (cadence === 'kept') return {};
  const isManual = cadence === 'manual';
  const { automationSchedule: before, onboardingComplete } = agent;
  const revision = (before?.revision ?? 0) + 1;
  if (isManual && onboardingComplete) {
    // A paused rule is kept, so that the agent runs as often as before when it is started again.
    const paused = before && { automationSchedule: { ...before, enabled: false, revision, updatedAt: now } };
    return { schedulerOn: false, pausedAt: null, nextRunAt: null, ...paused };
  }
  const postFreqHrs = isManual ? USUAL_HOURS : Math.min(Number(cadence), 24);
  // The agent was paused for editing. An agent without a schedule is never started, so its approved texts
  // would wait for ever.
  const settings: Partial<Agent> = {
    postFreqHrs,
    schedulerOn: !isManual,
    pausedAt: null,
    // The next run was planned with the old interval.
    nextRunAt: null,
  };
  if (postFreqHrs === 24) settings.dailyRunTime = time || '09:00';
  if (!isPost(agent)) {
    // A rule would override the new choice.
    return before && !isManual ? { ...settings, automationSchedule: null } : settings;
  }
  const startTime = settings.dailyRunTime || agent.dailyRunTime || '09:00';
  const rule: AutomationSchedule = {
    id: `recurring-${agent.agentId}`,
    type: 'recurring',
    enabled: !isManual,
    frequencyMinutes: 24 * 60,
    daysOfWeek: cadence === '168' ? [day] : [0, 1, 2, 3, 4, 5, 6],
    startTime,
    endTime: minuteAfter(startTime),
    revision,
    updatedAt: now,
  };
  return { ...settings, automationSchedule: rule };
}

function minuteAfter(clock: string): string {
  const [hours, minutes] = clock.split(':').map(Number);
  const next = (hours * 60 + minutes + 1) % (24 * 60);
  return [Math.floor(next / 60), next % 60].map((part) => String(part).padStart(2, '0')).join(':');
}

interface ScheduleTexts {
  question: string;
  /** The explanation of having no schedule. */
  manual: string;
  /** What a run leaves for the user, for agents that always ask first. */
  review?: string;
  /** What a run does when it need not ask first, for the other agents. */
  auto?: string;
}

/** The description of a run for this kind of agent. */
export function scheduleTexts(agent: OnboardingConfig): ScheduleTexts {
  const { purpose, reviewOnly } = platformFacts(agent.platform) ?? {};
  if (purpose === 'message') {
    return {
      question: 'How often should it look for new prospects?',
      manual: 'No schedule. The agent only searches for prospects when you click Run.',
      review:
        'Every run finds prospects and drafts a DM. Nothing is ever sent automatically. Drafts wait in your Outreach queue with a fit score, and you approve and send them yourself.',
    };
  }
  const manual = 'No schedule. The agent only runs when you click Run.';
  if (purpose === 'reply') {
    return {
      question: 'How often should it look for posts to engage with?',
      manual,
      auto: 'Reply automatically',
    };
  }
  return {
    question: 'How often should it draft something new?',
    manual,
    ...(reviewOnly
      ? {
          review:
            'Every run researches subreddit rules and drafts up to two posts for review. Nothing is published until you choose Post now or Schedule.',
        }
      : { auto: 'Post it automatically' }),
  };
}
