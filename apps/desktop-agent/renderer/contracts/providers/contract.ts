import type { CalendarFeature, CalendarWidgetFeature } from './calendar.ts';
import type { MusicSources, MusicWidget } from './music.ts';
import type { CodexSetup, InlineJiraForm, InlineJiraSetup, InlineJiraSources } from './setup.ts';
import type { WorkspaceAskFeature } from './workspace-ask.ts';

/** Google, Jira, Codex and music, and the widgets that show their data. */
export interface ProvidersContract {
  features: {
    workspaceAsk: WorkspaceAskFeature;
    taskInlineJira: InlineJiraForm;
    taskInlineJiraController: { init(sources: InlineJiraSources): InlineJiraSetup };
    codexSetup: CodexSetup;
    calendar: CalendarFeature;
    calendarWidget: CalendarWidgetFeature;
    music: { init(sources: MusicSources): MusicWidget };
  };
  surfaces: {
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
      | 'calendar-open'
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
  };
}
