/*
 * Types the features of the conversation beside a website by name alone: each one is a
 * `PendingFeature`, so the members differ here only in their keys.
 */
import type { PendingFeature } from './pending-feature.ts';

/** The conversation beside a website. */
export interface AskPanelFeatures {
  assistantShell: PendingFeature;
  browserAssistantPanel: PendingFeature;
  browserAssistantSession: PendingFeature;
  browserAssistantSuggestions: PendingFeature;
  browserAssistantSuggestionsController: PendingFeature;
  domainThreads: PendingFeature;
  delegatedAction: PendingFeature;
}
