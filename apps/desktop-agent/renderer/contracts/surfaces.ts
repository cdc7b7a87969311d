/**
 * The named surfaces of the page and the ids of their controls. A surface whose area has not listed its
 * controls yet takes any id; list them when you build it, so that a mistyped id no longer compiles.
 */
export interface SurfaceControls {
  browserNavigation: string;
  browserChrome:
    | 'browser-tab-new'
    | 'new-browser-tab'
    | 'browser-incognito-indicator'
    | 'browser-new-tab'
    | 'browser-open-external';
  browserActionMenus: string;
  windowControls: 'mac-window-close' | 'mac-window-minimize' | 'mac-window-maximize';

  taskHeader:
    | 'header-new-task'
    | 'header-back-label'
    | 'task-agent-name'
    | 'task-title'
    | 'task-options-trigger'
    | 'task-state'
    | 'task-private-indicator'
    | 'started-at'
    | 'duration'
    | 'runtime-state';
  'task-result':
    | 'working-activity'
    | 'debug-timings'
    | 'details'
    | 'output'
    | 'plan-heading'
    | 'plan'
    | 'plan-count'
    | 'plan-view-edit'
    | 'plan-block'
    | 'performed-block'
    | 'performed-steps';
  taskComposer:
    | 'command-form'
    | 'chat-attachments'
    | 'followup-label'
    | 'command'
    | 'followup-voice'
    | 'followup-voice-mode'
    | 'chat-attachment-add'
    | 'followup-send';
  taskStarter:
    | 'start-command-form'
    | 'start-chat-attachments'
    | 'start-command'
    | 'start-attachment-add'
    | 'start-voice'
    | 'start-voice-mode'
    | 'start-send';
  taskSwitcher: 'task-switcher' | 'task-switcher-list';
  taskChatRecording: string;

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
  voiceMode: string;

  chromeProfile: 'home-greeting' | 'home-profile-name';
  'home-tasks':
    | 'home-task-count'
    | 'home-focus-copy'
    | 'home-focus-progress'
    | 'home-task-list'
    | 'home-focus-meta'
    | 'home-focus-tasks';
  'task-queue':
    | 'todo-queue'
    | 'todo-summary'
    | 'todo-form'
    | 'todo-input'
    | 'todo-due-date'
    | 'todo-voice'
    | 'todo-submit'
    | 'todo-running-state'
    | 'todo-running-title'
    | 'todo-running-detail'
    | 'task-status-filter-label'
    | 'todo-filters'
    | 'todo-filter-all'
    | 'todo-filter-active'
    | 'todo-filter-completed'
    | 'todo-count'
    | 'todo-active-count'
    | 'todo-done-count'
    | 'task-due-filter-label'
    | 'todo-due-filters'
    | 'todo-due-filter-all'
    | 'todo-due-filter-today'
    | 'todo-due-filter-week'
    | 'todo-due-filter-month'
    | 'todo-list'
    | 'todo-log-count'
    | 'todo-log-list';
  todoActions: string;
  toolbarTasks: string;
  calendar:
    | 'home-calendar-card'
    | 'home-calendar-count'
    | 'home-next-meeting'
    | 'home-calendar-agenda'
    | 'home-calendar-footer-label'
    | 'home-next-action'
    | 'sidebar-calendar'
    | 'sidebar-calendar-status'
    | 'sidebar-calendar-popover'
    | 'calendar-header-summary'
    | 'calendar-refresh'
    | 'calendar-agenda-count'
    | 'calendar-connect-state'
    | 'calendar-connect'
    | 'calendar-check-connection'
    | 'calendar-connect-message'
    | 'calendar-connected-content'
    | 'calendar-next-meeting'
    | 'calendar-agenda-header'
    | 'calendar-agenda-label'
    | 'calendar-next-day'
    | 'calendar-agenda-panel'
    | 'calendar-agenda';
  music:
    | 'sidebar-media'
    | 'sidebar-media-open'
    | 'sidebar-media-status'
    | 'sidebar-media-open-option'
    | 'sidebar-media-previous'
    | 'sidebar-media-toggle'
    | 'sidebar-media-next'
    | 'music-provider-change'
    | 'media-toggle'
    | 'media-status'
    | 'music-provider-popover'
    | 'music-provider-heading'
    | 'music-provider-options'
    | 'music-provider-youtube_music'
    | 'music-provider-confirmation'
    | 'music-provider-confirmation-title'
    | 'music-provider-confirmation-copy'
    | 'music-provider-open-now'
    | 'music-provider-play-now';
  sidebar: string;

  'control-center': string;
  agents: string;
  settings: string;
  integrations: string;
  connectionWorkflow: string;
  workflows: string;
  onboarding: string;
  tabEducation: string;
}

export type SurfaceName = keyof SurfaceControls;
