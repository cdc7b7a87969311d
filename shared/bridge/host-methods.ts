import type { Declared } from '../contracts/contracts.ts';

/** What the host gets for one argument of a page. `host-api.in-page.ts` makes it so, whatever the page passed. */
export type Taken =
  | 'asIs'
  | 'text'
  | 'textOrDefault'
  | 'textOrSummary'
  | 'number'
  | 'flag'
  | 'unlessFalse'
  | 'list'
  | 'object'
  | 'options'
  | 'orNull'
  /** No argument at all when the page gave none. */
  | 'ifGiven'
  | 'bytes'
  /** The bytes of a data URL. */
  | 'picture'
  | 'epochs'
  | 'importContext'
  | 'importBrowser';

/** All that the bridge knows of a host method. */
export interface HostMethodRow {
  /** The host channel whose handler serves it. */
  readonly channel: string;
  /** One for each parameter that the method has in its area's contract. */
  readonly takes?: readonly Taken[];
  /** The names of its arguments, when they travel as the members of one record. */
  readonly asRecord?: readonly string[];
  /** The page waits for the answer instead of getting a promise: a setting that it needs while it starts. */
  readonly synchronous?: true;
  /** Internal documents may call it too. They own the content of their page, never the browser around it, tabs or tasks. */
  readonly internal?: true;
}

type Methods = Declared<'methods'>;
type ForEach<Parameter extends readonly unknown[], Fact> = { readonly [Index in keyof Parameter]: Fact };
type RowFor<Parameter extends readonly unknown[]> = HostMethodRow &
  (Parameter extends readonly []
    ? { readonly takes?: never; readonly asRecord?: never }
    : { readonly takes: ForEach<Parameter, Taken>; readonly asRecord?: ForEach<Parameter, string> });

/** A row for each method of the contracts, with as many `takes` as it has parameters. */
export type HostMethodRows = {
  readonly [Method in keyof Methods]: RowFor<Required<Parameters<Methods[Method]>>>;
};

/** Every host method that a trusted page may call over the bridge. The handshake lists them in this order. */
export const HOST_METHODS = {
  // Window
  closeWindow: { channel: 'orvan-window:close' },
  minimizeWindow: { channel: 'orvan-window:minimize' },
  toggleMaximizeWindow: { channel: 'orvan-window:toggle-maximize' },
  getWindowState: { channel: 'orvan-window:get-state' },
  setOnboardingWindow: { channel: 'orvan-window:onboarding', takes: ['flag'] },
  closeEmptyWindow: { channel: 'orvan-window:close-if-empty' },

  // Clipboard, files and documents
  writeClipboardText: { channel: 'orvan-clipboard:write-text', takes: ['text'], internal: true },
  saveSocialImage: {
    channel: 'orvan-downloads:save-social-image',
    takes: ['picture', 'text'],
    asRecord: ['bytes', 'filename'],
    internal: true,
  },
  saveGeneratedImage: {
    channel: 'orvan-downloads:save-generated-image',
    takes: ['bytes', 'text'],
    asRecord: ['bytes', 'filename'],
    internal: true,
  },
  saveResearchReport: { channel: 'orvan-downloads:save-research-report', takes: ['options'], internal: true },
  downloadTaskPdf: { channel: 'orvan-downloads:task-pdf', takes: ['options'], internal: true },
  documentFile: { channel: 'orvan-documents:file', takes: ['options'], internal: true },
  writtenFile: { channel: 'orvan-documents:written-file', takes: ['options'] },
  revealDownload: { channel: 'orvan-downloads:reveal', takes: ['text'], internal: true },

  // Form assistance and personal details
  getFormAssistance: { channel: 'orvan-forms:preferences', internal: true },
  getPersonalDetails: { channel: 'orvan-forms:personal-details', internal: true },
  savePersonalDetails: { channel: 'orvan-forms:save-personal-details', takes: ['asIs'], internal: true },
  updateFormAssistance: { channel: 'orvan-forms:update-preferences', takes: ['asIs'], internal: true },

  // Preferences, theme, diagnostics, browsing time, connections, feedback
  openFeedback: { channel: 'orvan-feedback:open' },
  getUiPreference: {
    channel: 'orvan-ui-preferences:get',
    takes: ['asIs'],
    synchronous: true,
    internal: true,
  },
  getUiPreferences: { channel: 'orvan-ui-preferences:get-all', synchronous: true },
  setUiPreference: {
    channel: 'orvan-ui-preferences:set',
    takes: ['asIs', 'asIs'],
    synchronous: true,
    internal: true,
  },
  notifyConnectionsChanged: { channel: 'orvan-connections:changed', internal: true },
  getTheme: { channel: 'orvan-theme:get', synchronous: true },
  getDiagnosticsEnabled: { channel: 'orvan-diagnostics:get-enabled', synchronous: true, internal: true },
  setDiagnosticsEnabled: {
    channel: 'orvan-diagnostics:set-enabled',
    takes: ['flag'],
    synchronous: true,
    internal: true,
  },
  getBrowsingActivityEnabled: {
    channel: 'orvan-browsing-activity:get-enabled',
    synchronous: true,
    internal: true,
  },
  setBrowsingActivityEnabled: {
    channel: 'orvan-browsing-activity:set-enabled',
    takes: ['flag'],
    synchronous: true,
    internal: true,
  },
  clearBrowsingActivity: { channel: 'orvan-browsing-activity:clear', internal: true },
  getBrowsingInsights: { channel: 'orvan-browsing-activity:insights', takes: ['options'], internal: true },

  // Opening pages and surface presentation
  open: { channel: 'orvan-browser:open', takes: ['asIs'] },
  create: { channel: 'orvan-browser:create', takes: ['asIs'] },
  show: { channel: 'orvan-browser:show', takes: ['asIs'] },
  beginSurfacePresentation: { channel: 'orvan-browser:surface-begin', takes: ['asIs'] },
  commitSurfacePresentation: { channel: 'orvan-browser:surface-commit', takes: ['asIs'] },
  cancelSurfacePresentation: { channel: 'orvan-browser:surface-cancel', takes: ['text'] },
  suspendSurfacePresentation: { channel: 'orvan-browser:surface-suspend', takes: ['options'] },
  resumeSurfacePresentation: { channel: 'orvan-browser:surface-resume', takes: ['options'] },
  resizeSurfacePresentation: { channel: 'orvan-browser:surface-resize', takes: ['options'] },
  getSurfacePresentation: { channel: 'orvan-browser:surface-state' },
  setPageOpenings: { channel: 'orvan-browser:page-openings', takes: ['list'] },
  focusPage: { channel: 'orvan-browser:focus-page' },
  navigate: { channel: 'orvan-browser:navigate', takes: ['asIs'] },
  getReloadMenuState: { channel: 'orvan-browser:reload-menu-state', takes: ['text'] },
  reloadWithMode: { channel: 'orvan-browser:reload-with-mode', takes: ['text', 'text'] },

  // Casting
  getCastState: { channel: 'orvan-cast:state' },
  showCastMenu: { channel: 'orvan-cast:show-menu' },
  getCastOptions: { channel: 'orvan-cast:options', takes: ['asIs'] },
  startDeviceCast: { channel: 'orvan-cast:start-device', takes: ['asIs'] },
  openCastScreenSettings: { channel: 'orvan-cast:screen-settings' },
  stopCast: { channel: 'orvan-cast:stop' },

  // Pages and tabs
  listPages: { channel: 'orvan-browser:list-pages', internal: true },
  setActiveSpace: { channel: 'orvan-browser:set-active-space', takes: ['text'] },
  setPageSpace: { channel: 'orvan-browser:set-page-space', takes: ['text', 'text'] },
  setPageTaskOwner: { channel: 'orvan-browser:set-page-task-owner', takes: ['text', 'text'] },
  revealMediaPage: { channel: 'orvan-browser:reveal-media-page', takes: ['text'] },
  getMediaPlayback: { channel: 'orvan-browser:media-playback' },
  duckMediaPlayback: { channel: 'orvan-browser:media-duck', takes: ['text'] },
  restoreMediaPlayback: { channel: 'orvan-browser:media-restore', takes: ['text'] },
  reorderPages: { channel: 'orvan-browser:reorder-pages', takes: ['asIs'] },
  zoom: { channel: 'orvan-browser:zoom', takes: ['asIs'] },
  openDevTools: { channel: 'orvan-browser:open-devtools', takes: ['text'] },
  minimizePage: { channel: 'orvan-browser:minimize-page', takes: ['asIs'] },
  askToLeavePages: { channel: 'orvan-browser:ask-to-leave-pages', takes: ['asIs'] },
  closePage: { channel: 'orvan-browser:close-page', takes: ['asIs'] },
  focusShell: { channel: 'orvan-browser:focus-shell', takes: ['ifGiven'] },
  hide: { channel: 'orvan-browser:hide', takes: ['asIs'] },
  resize: { channel: 'orvan-browser:resize', takes: ['asIs'] },
  snapshot: { channel: 'orvan-browser:snapshot', takes: ['asIs'] },
  inspectPage: { channel: 'orvan-browser:inspect-page', takes: ['asIs'] },

  // Tear-off, task windows and task sessions
  detachPage: { channel: 'orvan-browser:detach-page', takes: ['text', 'options'] },
  beginTabTearOff: { channel: 'orvan-browser:tab-tear-off-begin', takes: ['text', 'options', 'orNull'] },
  endTabTearOff: { channel: 'orvan-browser:tab-tear-off-end', takes: ['orNull'] },
  detachTask: { channel: 'orvan-task:detach', takes: ['text', 'options', 'orNull'] },
  getTaskSession: { channel: 'orvan-task:session', takes: ['text'] },
  claimTaskSession: { channel: 'orvan-task:claim', takes: ['text', 'options'] },
  publishTaskInteraction: { channel: 'orvan-task:publish-interaction', takes: ['text', 'orNull', 'epochs'] },
  submitTaskInteraction: { channel: 'orvan-task:submit-interaction', takes: ['text', 'orNull'] },
  publishTaskState: { channel: 'orvan-task:publish-state', takes: ['text', 'orNull'] },
  notifyTask: { channel: 'orvan-task:notify', takes: ['asIs'] },
  keepUnsentTexts: { channel: 'orvan-task:keep-unsent-texts', takes: ['list'] },
  takeUnsentTexts: { channel: 'orvan-task:take-unsent-texts' },

  // History, recently closed and downloads
  getAddressSuggestions: { channel: 'orvan-browser:address-suggestions', takes: ['asIs', 'asIs'] },
  getHistory: { channel: 'orvan-browser:history', takes: ['options'], internal: true },
  getRecentlyClosed: { channel: 'orvan-browser:recently-closed', internal: true },
  reopenRecentlyClosed: {
    channel: 'orvan-browser:recently-closed-reopen',
    takes: ['number'],
    internal: true,
  },
  clearHistory: { channel: 'orvan-browser:history-clear', internal: true },
  removeHistory: { channel: 'orvan-browser:history-remove', takes: ['list'], internal: true },
  getDownloads: { channel: 'orvan-browser:downloads', takes: ['options'], internal: true },
  clearDownloads: { channel: 'orvan-browser:downloads-clear', internal: true },
  removeDownload: { channel: 'orvan-browser:downloads-remove', takes: ['text'], internal: true },
  controlDownload: { channel: 'orvan-browser:download-control', takes: ['text', 'text'], internal: true },

  // Page composer and floating Ask
  setComposer: { channel: 'orvan-browser:set-composer', takes: ['asIs'] },
  setAskFloating: { channel: 'orvan-browser:set-ask-floating', takes: ['asIs'] },

  // Meetings
  inspectMeeting: { channel: 'orvan-browser:inspect-meeting', takes: ['text'] },
  prepareMeetingAudio: { channel: 'orvan-browser:prepare-meeting-audio', takes: ['text'] },
  captureMeetingCaptions: { channel: 'orvan-browser:capture-meeting-captions', takes: ['text'] },
  recordMeetingAudio: { channel: 'orvan-browser:record-meeting-audio', takes: ['text', 'text'] },
  stopMeetingAudio: { channel: 'orvan-browser:stop-meeting-audio' },

  // Launch at login and default browser
  getLaunchAtLogin: { channel: 'orvan-startup:status', internal: true },
  setLaunchAtLogin: { channel: 'orvan-startup:set-enabled', takes: ['asIs'], internal: true },
  getDefaultBrowserRewards: {
    channel: 'orvan-default-browser:rewards-get',
    takes: ['options'],
    internal: true,
  },
  activateDefaultBrowserRewards: {
    channel: 'orvan-default-browser:rewards-activate',
    takes: ['options'],
    internal: true,
  },
  consumeDefaultBrowserRewardNotice: {
    channel: 'orvan-default-browser:rewards-consume-notice',
    takes: ['asIs'],
    internal: true,
  },
  getDefaultBrowserStatus: { channel: 'orvan-default-browser:status', internal: true },
  makeDefaultBrowser: { channel: 'orvan-default-browser:make', internal: true },

  // Workflow recording
  startWorkflowRecording: { channel: 'orvan-workflow-recording:start' },
  stopWorkflowRecording: { channel: 'orvan-workflow-recording:stop' },
  cancelWorkflowRecording: { channel: 'orvan-workflow-recording:cancel' },

  // Voice, dictation and wake word
  openVoiceAssistant: { channel: 'orvan-voice-assistant:open' },
  getDictationSettings: { channel: 'orvan-dictation:settings', internal: true },
  setDictationEnabled: { channel: 'orvan-dictation:set-enabled', takes: ['flag'], internal: true },
  openDictationAccessibilitySettings: {
    channel: 'orvan-dictation:open-accessibility-settings',
    internal: true,
  },
  restartForDictationPermission: { channel: 'orvan-dictation:restart', internal: true },
  getWakeWordSettings: { channel: 'orvan-wake-word:settings', internal: true },
  setWakeWordEnabled: { channel: 'orvan-wake-word:set-enabled', takes: ['flag'], internal: true },

  // Passwords and secure storage
  restartForSecureStorage: { channel: 'orvan-credentials:restart', internal: true },
  deleteWebsitePassword: {
    channel: 'orvan-passwords:delete',
    takes: ['text', 'text'],
    asRecord: ['origin', 'username'],
    internal: true,
  },
  updateWebsitePassword: { channel: 'orvan-passwords:update', takes: ['asIs'], internal: true },
  getPasswordManagerStatus: { channel: 'orvan-passwords:status', internal: true },
  openPasswordManager: { channel: 'orvan-passwords:open-manager', internal: true },
  reviewPendingPassword: { channel: 'orvan-passwords:review', internal: true },
  setPasswordAutofillEnabled: { channel: 'orvan-passwords:set-autofill', takes: ['flag'], internal: true },
  importChromePasswords: {
    channel: 'orvan-passwords:import-chrome',
    takes: ['text', 'importContext', 'importBrowser'],
    internal: true,
  },
  importSafariPasswords: { channel: 'orvan-passwords:import-safari', internal: true },
  importBrowserPasswordCsv: { channel: 'orvan-passwords:import-csv', internal: true },
  resetPasswordSaveExceptions: { channel: 'orvan-passwords:reset-exceptions', internal: true },

  // Site permissions, cookies and privacy
  respondNotificationPermission: {
    channel: 'orvan-browser:notification-permission-response',
    takes: ['asIs', 'textOrDefault'],
    asRecord: ['requestId', 'decision'],
  },
  getBrowserNotificationPermission: { channel: 'orvan-browser:notification-permission-get', takes: ['text'] },
  setBrowserNotificationPermission: {
    channel: 'orvan-browser:notification-permission-set',
    takes: ['text', 'text'],
    asRecord: ['origin', 'decision'],
  },
  getBrowserLocationPermission: { channel: 'orvan-browser:location-permission-get', takes: ['text'] },
  setBrowserLocationPermission: {
    channel: 'orvan-browser:location-permission-set',
    takes: ['text', 'text'],
    asRecord: ['origin', 'decision'],
  },
  getBrowserSitePermissions: { channel: 'orvan-browser:site-permissions-get', takes: ['text'] },
  setBrowserSitePermission: {
    channel: 'orvan-browser:site-permission-set',
    takes: ['text', 'text', 'text'],
    asRecord: ['origin', 'permission', 'decision'],
  },
  offerTypedSignIn: {
    channel: 'orvan-browser:typed-sign-in',
    takes: ['text', 'text', 'text'],
    asRecord: ['origin', 'username', 'password'],
  },
  getCookieControls: { channel: 'orvan-browser:cookie-controls-get' },
  updateCookieControls: { channel: 'orvan-browser:cookie-controls-update', takes: ['object'] },
  allowCookiesForSite: { channel: 'orvan-browser:cookie-allow-site', takes: ['text', 'unlessFalse'] },
  getCookieSiteState: { channel: 'orvan-browser:cookie-site-state', takes: ['text'] },
  getSitePrivacy: { channel: 'orvan-browser:site-privacy-get', takes: ['text', 'textOrSummary'] },
  clearSiteData: { channel: 'orvan-browser:site-data-clear', takes: ['text'] },
  showCookieToast: { channel: 'orvan-browser:cookie-toast-show', takes: ['object'] },
  hideCookieToast: { channel: 'orvan-browser:cookie-toast-hide', takes: ['object'] },
  getCookieAgentHistory: { channel: 'orvan-browser:cookie-agent-history' },
  clearCookieAgentHistory: { channel: 'orvan-browser:cookie-agent-history-clear' },
  openBrowserNotificationSettings: { channel: 'orvan-browser:notification-settings-open', internal: true },

  // Writing assistant
  getWritingAgent: { channel: 'orvan-writing:settings' },
  updateWritingAgent: { channel: 'orvan-writing:update-settings', takes: ['object'] },
  setWritingSite: { channel: 'orvan-writing:set-site', takes: ['object'] },
  openWritingComposer: { channel: 'orvan-writing:composer-open', takes: ['object'] },
  reportWritingComposer: { channel: 'orvan-writing:composer-report', takes: ['object'] },
  replyWritingComposer: { channel: 'orvan-writing:composer-reply', takes: ['object'] },

  // Application, support and updates
  getAppInfo: { channel: 'orvan-app:info', internal: true },
  checkForUpdates: { channel: 'orvan-app:check-updates', internal: true },
  installUpdate: { channel: 'orvan-app:install-update', internal: true },
  exportDiagnostics: { channel: 'orvan-app:export-diagnostics', internal: true },
  deleteLocalData: { channel: 'orvan-app:delete-local-data', internal: true },
  contactSupport: { channel: 'orvan-app:contact-support', takes: ['text'], internal: true },
  openInviteEmail: { channel: 'orvan-app:open-invite-email', takes: ['text', 'text'], internal: true },
  openAuthorizationUrl: { channel: 'orvan-app:open-authorization-url', takes: ['text'], internal: true },
  openExternalUrl: { channel: 'orvan-app:open-external-url', takes: ['text'], internal: true },
  captureFeedbackScreenshot: { channel: 'orvan-app:capture-feedback-screenshot', internal: true },

  // Browser import and code editor
  chooseSafariImportFolder: { channel: 'orvan-browser-import:choose-safari-folder', internal: true },
  chooseCodexRepository: { channel: 'orvan-codex:choose-repository' },
  openCodexInVSCode: { channel: 'orvan-codex:open-vscode', takes: ['asIs'] },

  // Internal documents
  consumePendingTaskFeedback: { channel: 'orvan-internal:consume-task-feedback', internal: true },
  internalAction: { channel: 'orvan-internal:action', takes: ['options'], internal: true },
} as const satisfies HostMethodRows;

export type HostMethod = keyof typeof HOST_METHODS;
type ChannelOf<Method extends HostMethod> = (typeof HOST_METHODS)[Method]['channel'];
export type HostMethodChannel = ChannelOf<HostMethod>;
export type SynchronousHostMethod = {
  [Method in HostMethod]: (typeof HOST_METHODS)[Method] extends { synchronous: true } ? Method : never;
}[HostMethod];

export const BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS = Object.freeze(
  Object.fromEntries(Object.entries(HOST_METHODS).map(([method, { channel }]) => [method, channel])),
) as { readonly [Method in HostMethod]: ChannelOf<Method> };
