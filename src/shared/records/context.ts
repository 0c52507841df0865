// What agents of every kind get for a run or a draft: who they speak as, and which model they use. The
// settings of each kind are defined in `settings/run-config.ts`.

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

/** Which model to use, and how to reach it. */
export interface LlmSettings extends Required<ModelSettings> {
  provider: AiProvider;
  apiKey: string;
  customBaseUrl: string;
  /** Only for the hosted model. */
  tarvoAiToken?: string;
  apiBaseUrl?: string;
  /** Called after each request to the model. `error` is set when the request failed. */
  onModelCall?(failure?: unknown): void;
  _llmStats?: LlmUsage & { model: string };
}

export interface CommonConfig extends LlmSettings {
  /** Default: on when the chosen model can read images. */
  visionEnabled?: boolean;
  visionCacheDir: string;
  webResearchEnabled: boolean;
  researchGoal: string;
  safeSearch: boolean;
  includeResearchUrl: boolean;
  /** What the user's rejections taught about choosing posts, as a section of the prompt. */
  targetingContext: string;
  /**
   * Opens a hidden page; undefined with the external browser. The type is kept general, so that this folder
   * does not depend on the browser.
   */
  newPage?(): Promise<unknown>;
  onStall?(label: string): void;
  /** Returns true once the user wants to stop. Call it between the steps of the work. */
  shouldStop?(): boolean;
  /** Kind of work, reported with each call of the hosted model. */
  purpose?: string;
}
