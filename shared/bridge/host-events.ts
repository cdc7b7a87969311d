/**
 * Host channels whose pushes to a workspace window also reach pages as bridge events, with the event's name.
 * The handshake lists the events in this order.
 */
export const BRIDGE_EVENT_CHANNEL_NAMES = Object.freeze({
  'orvan-browser:state': 'state',
  'orvan-browser:interaction': 'browserInteraction',
  'orvan-wake-word:status': 'wakeWordStatus',
  'orvan-dictation:status': 'dictationStatus',
  'orvan-app:update-status': 'updateStatus',
  'orvan-theme:changed': 'themeChanged',
  'orvan-default-browser:rewards': 'defaultBrowserRewards',
  'orvan-ui-preferences:changed': 'uiPreferenceChanged',
  'orvan-connections:changed': 'connectionsChanged',
  'orvan-settings:open-voice': 'openVoiceSettings',
  'orvan-browser:execution': 'execution',
  'orvan-browser:tab-command': 'tabCommand',
  'orvan-browser:linked-page': 'linkedPage',
  'orvan-browser:activate-page': 'activatePage',
  'orvan-window:tab-drop-hint': 'tabDropHint',
  'orvan-window:tab-drop': 'tabDrop',
  'orvan-task:open': 'openTask',
  'orvan-task:interaction-submit': 'taskInteractionSubmit',
  'orvan-task:state': 'taskState',
  'orvan-browser:new-tab': 'newTab',
  'orvan-browser:open-home': 'openHome',
  'orvan-browser:new-incognito-tab': 'newIncognitoTab',
  'orvan-task:new': 'newTask',
  'orvan-task:new-private': 'newPrivateTask',
  'orvan-browser:reopen-tab': 'reopenTab',
  'orvan-browser:bookmark-page': 'bookmarkPage',
  'orvan-sidebar:toggle': 'toggleSidebar',
  'orvan-browser:external-url': 'openExternalUrl',
  'orvan-browser:context-open-link': 'contextOpenLink',
  'orvan-workflow:deep-link': 'openWorkflowDeepLink',
  'orvan-agent:deep-link': 'openAgentDeepLink',
  'orvan-referral:deep-link': 'openReferralDeepLink',
  'orvan-browser:pages': 'pages',
  'orvan-browser:media-playback': 'mediaPlayback',
  'orvan-browser:surface-state': 'surfaceState',
  'orvan-browser:selection-action': 'selectionAction',
  'orvan-browser:composer-submit': 'composerSubmit',
  'orvan-browser:composer-voice-mode': 'composerVoiceMode',
  'orvan-browser:exit-fullscreen': 'exitFullscreen',
  'orvan-browser:open-internal-document': 'openInternalDocument',
  'orvan-browser:download': 'download',
  'orvan-cast:state': 'castState',
  'orvan-writing:composer-command': 'writingComposerCommand',
  'orvan-writing:composer-state': 'writingComposerState',
  'orvan-window:state': 'windowState',
  'orvan-browser:notification-permission-request': 'notificationPermissionRequest',
  'orvan-browser:cookie-breakage': 'cookieBreakage',
  'orvan-browser:protection-notice': 'protectionNotice',
  'orvan-browser:site-insight': 'siteInsight',
  'orvan-browser:cookie-toast-action': 'cookieToastAction',
  'orvan-internal:document-action': 'internalDocumentAction',
  'orvan-window:notice': 'notice',
} as const);

export type HostEventChannel = keyof typeof BRIDGE_EVENT_CHANNEL_NAMES;
export type HostEvent = (typeof BRIDGE_EVENT_CHANNEL_NAMES)[HostEventChannel];

/** Progress of one "api" call, pushed only to the page that made it; not part of the handshake. */
export const API_PROGRESS_EVENT = 'apiProgress';
