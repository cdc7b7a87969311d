import type { PendingFeature, PendingGlobal } from '../pending.ts';

/** The conversation beside a website. */
export interface AskContract {
  features: {
    assistantShell: PendingFeature;
    browserAssistantPanel: PendingFeature;
    browserAssistantSession: PendingFeature;
    browserAssistantSuggestions: PendingFeature;
    browserAssistantSuggestionsController: PendingFeature;
    domainThreads: PendingFeature;
    delegatedAction: PendingFeature;
  };
  surfaces: {
    assistantShell:
      | 'assistant-dock'
      | 'assistant-dock-form'
      | 'assistant-dock-command'
      | 'assistant-dock-dictate'
      | 'assistant-dock-voice'
      | 'assistant-dock-send'
      | 'assistant-dock-chat'
      | 'assistant-dock-title'
      | 'assistant-dock-mic'
      | 'assistant-preview'
      | 'assistant-preview-title'
      | 'assistant-preview-close'
      | 'assistant-preview-request'
      | 'assistant-preview-result'
      | 'assistant-preview-open-task'
      | 'assistant-preview-open-task-label';
    browserAssistantPanel: string;
  };
  globals: {
    readonly OrvanTabAssistantBindings: PendingGlobal;
  };
}
