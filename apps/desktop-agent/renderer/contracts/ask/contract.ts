import type { PendingFeature } from '../pending.ts';
import type { AskPanelControl, AskPanelFeature } from './panel.ts';
import type { AskSessionFeature } from './session.ts';

/** The conversation beside a website. */
export interface AskContract {
  features: {
    browserAssistantPanel: AskPanelFeature;
    browserAssistantSession: AskSessionFeature;
    browserAssistantSuggestions: PendingFeature;
    browserAssistantSuggestionsController: PendingFeature;
    domainThreads: PendingFeature;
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
