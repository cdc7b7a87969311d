import type { DomainThreadsFeature } from './domain-threads.ts';
import type { AskPanelControl, AskPanelFeature } from './panel.ts';
import type { AskSessionFeature } from './session.ts';
import type { SuggestionsControllerFeature, SuggestionsFeature } from './suggestions.ts';

/** The conversation beside a website. */
export interface AskContract {
  features: {
    browserAssistantPanel: AskPanelFeature;
    browserAssistantSession: AskSessionFeature;
    browserAssistantSuggestions: SuggestionsFeature;
    browserAssistantSuggestionsController: SuggestionsControllerFeature;
    domainThreads: DomainThreadsFeature;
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
    browserAssistantPanel: AskPanelControl;
  };
}
