import type { AGENT_TIPS, FEATURE_TIPS } from '#shared/onboarding/guidance-state.ts';
import type { PreferenceAdapter } from '../globals/preferences.ts';

export type TipId = (typeof FEATURE_TIPS)[number] | AgentTipId;
export type AgentTipId = (typeof AGENT_TIPS)[number];

/** What one look at the window tells the tips. */
export interface GuidanceContext {
  readonly kind: 'home' | 'web' | 'other';
  readonly pageId: string;
  readonly pageUrl: string;
  /** A website is on screen and has loaded. */
  readonly browsing: boolean;
  readonly incognito: boolean;
  readonly hasCustomSpaces: boolean;
  readonly websiteTabs: number;
  readonly websitePageIds: readonly string[];
  readonly askEligible: boolean;
  readonly voiceEligible: boolean;
  /** The person is busy with something else. */
  readonly blocked: boolean;
}

export interface GuidanceOptions {
  readonly storage: PreferenceAdapter;
  getContext(): GuidanceContext;
  /** Hears of changes that are worth another look. */
  subscribe(listener: () => void): () => void;
  openSpaces(): void;
  openAgent(agentId: string): void;
}

export interface ContextualGuidance {
  /** The person knows the feature: its tip never shows again. */
  markUsed(tip: TipId): void;
  dispose(): void;
}

export interface ContextualGuidanceFeature {
  init(options: GuidanceOptions): ContextualGuidance;
}
