// What every agent is given for one run or one draft, whatever its kind: who it speaks as, and its model. The
// settings of each kind follow from their description, in `settings/run-config.ts`.

import type { AiProvider, ModelSettings } from './agent.ts';
import type { LlmUsage } from './state.ts';

export interface ContextPersona {
  name: string;
  bio: string;
  productDesc?: string;
  twitterHandle?: string;
  threadsHandle?: string;
  redditUsername?: string;
  instagramHandle?: string;
  proofPoints?: string;
  offer?: string;
}

/** Which model answers, and how it is reached. */
export interface LlmSettings extends Required<ModelSettings> {
  provider: AiProvider;
  apiKey: string;
  customBaseUrl: string;
  /** Only for the hosted model. */
  tarvoAiToken?: string;
  apiBaseUrl?: string;
  /** Called after each request to the model, with the error when there was no answer. */
  onModelCall?(failure?: unknown): void;
  _llmStats?: LlmUsage & { model: string };
}

export interface CommonConfig extends LlmSettings {
  /** Absent: on when the chosen model reads images. */
  visionEnabled?: boolean;
  visionCacheDir: string;
  webResearchEnabled: boolean;
  researchGoal: string;
  safeSearch: boolean;
  includeResearchUrl: boolean;
  /** What the user's rejections taught about choosing posts, as a block for the prompt. */
  targetingContext: string;
  /** Opens a hidden page; absent with the external browser. The browser's own type stays out of here. */
  newPage?(): Promise<unknown>;
  onStall?(label: string): void;
  /** True once the user wants the work to end; asked between its steps. */
  shouldStop?(): boolean;
  /** Kind of work, reported with a call to the hosted model. */
  purpose?: string;
}
