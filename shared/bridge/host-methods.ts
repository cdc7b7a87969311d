/**
 * Every host method a trusted page may call over the bridge, with the host channel whose handler serves it.
 * The handshake lists the methods in this order.
 */
export const BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS = Object.freeze({
  // Window
  closeWindow: 'orvan-window:close',
  minimizeWindow: 'orvan-window:minimize',
  toggleMaximizeWindow: 'orvan-window:toggle-maximize',
  getWindowState: 'orvan-window:get-state',
  setOnboardingWindow: 'orvan-window:onboarding',
  closeEmptyWindow: 'orvan-window:close-if-empty',

  // Clipboard, files and documents
  writeClipboardText: 'orvan-clipboard:write-text',
  saveSocialImage: 'orvan-downloads:save-social-image',
  saveGeneratedImage: 'orvan-downloads:save-generated-image',
  saveResearchReport: 'orvan-downloads:save-research-report',
  downloadTaskPdf: 'orvan-downloads:task-pdf',
  documentFile: 'orvan-documents:file',
  revealDownload: 'orvan-downloads:reveal',

  // Form assistance and personal details
  getFormAssistance: 'orvan-forms:preferences',
  getPersonalDetails: 'orvan-forms:personal-details',
  savePersonalDetails: 'orvan-forms:save-personal-details',
  updateFormAssistance: 'orvan-forms:update-preferences',

  // Preferences, theme, diagnostics, browsing time, connections, feedback
  openFeedback: 'orvan-feedback:open',
  getUiPreference: 'orvan-ui-preferences:get',
  getUiPreferences: 'orvan-ui-preferences:get-all',
  setUiPreference: 'orvan-ui-preferences:set',
  notifyConnectionsChanged: 'orvan-connections:changed',
  getTheme: 'orvan-theme:get',
  getDiagnosticsEnabled: 'orvan-diagnostics:get-enabled',
  setDiagnosticsEnabled: 'orvan-diagnostics:set-enabled',
  getBrowsingActivityEnabled: 'orvan-browsing-activity:get-enabled',
  setBrowsingActivityEnabled: 'orvan-browsing-activity:set-enabled',
  clearBrowsingActivity: 'orvan-browsing-activity:clear',
  getBrowsingInsights: 'orvan-browsing-activity:insights',

  // Opening pages and surface presentation
  open: 'orvan-browser:open',
  create: 'orvan-browser:create',
  show: 'orvan-browser:show',
  beginSurfacePresentation: 'orvan-browser:surface-begin',
  commitSurfacePresentation: 'orvan-browser:surface-commit',
  cancelSurfacePresentation: 'orvan-browser:surface-cancel',
  suspendSurfacePresentation: 'orvan-browser:surface-suspend',
  resumeSurfacePresentation: 'orvan-browser:surface-resume',
  resizeSurfacePresentation: 'orvan-browser:surface-resize',
  getSurfacePresentation: 'orvan-browser:surface-state',
  navigate: 'orvan-browser:navigate',
  getReloadMenuState: 'orvan-browser:reload-menu-state',
  reloadWithMode: 'orvan-browser:reload-with-mode',

  // Casting
  getCastState: 'orvan-cast:state',
  showCastMenu: 'orvan-cast:show-menu',
  getCastOptions: 'orvan-cast:options',
  startDeviceCast: 'orvan-cast:start-device',
  openCastScreenSettings: 'orvan-cast:screen-settings',
  stopCast: 'orvan-cast:stop',

  // Pages and tabs
  listPages: 'orvan-browser:list-pages',
  setActiveSpace: 'orvan-browser:set-active-space',
  setPageSpace: 'orvan-browser:set-page-space',
  setPageTaskOwner: 'orvan-browser:set-page-task-owner',
  revealMediaPage: 'orvan-browser:reveal-media-page',
  getMediaPlayback: 'orvan-browser:media-playback',
  duckMediaPlayback: 'orvan-browser:media-duck',
  restoreMediaPlayback: 'orvan-browser:media-restore',
  reorderPages: 'orvan-browser:reorder-pages',
  zoom: 'orvan-browser:zoom',
  openDevTools: 'orvan-browser:open-devtools',
  minimizePage: 'orvan-browser:minimize-page',
  closePage: 'orvan-browser:close-page',
  focusShell: 'orvan-browser:focus-shell',
  hide: 'orvan-browser:hide',
  resize: 'orvan-browser:resize',
  snapshot: 'orvan-browser:snapshot',
  inspectPage: 'orvan-browser:inspect-page',

  // Tear-off, task windows and task sessions
  detachPage: 'orvan-browser:detach-page',
  beginTabTearOff: 'orvan-browser:tab-tear-off-begin',
  endTabTearOff: 'orvan-browser:tab-tear-off-end',
  detachTask: 'orvan-task:detach',
  getTaskSession: 'orvan-task:session',
  claimTaskSession: 'orvan-task:claim',
  publishTaskInteraction: 'orvan-task:publish-interaction',
  submitTaskInteraction: 'orvan-task:submit-interaction',
  publishTaskState: 'orvan-task:publish-state',
  notifyTask: 'orvan-task:notify',

  // History, recently closed and downloads
  getAddressSuggestions: 'orvan-browser:address-suggestions',
  getHistory: 'orvan-browser:history',
  getRecentlyClosed: 'orvan-browser:recently-closed',
  reopenRecentlyClosed: 'orvan-browser:recently-closed-reopen',
  clearHistory: 'orvan-browser:history-clear',
  removeHistory: 'orvan-browser:history-remove',
  getDownloads: 'orvan-browser:downloads',
  clearDownloads: 'orvan-browser:downloads-clear',
  removeDownload: 'orvan-browser:downloads-remove',
  controlDownload: 'orvan-browser:download-control',

  // Page composer and floating Ask
  setComposer: 'orvan-browser:set-composer',
  setAskFloating: 'orvan-browser:set-ask-floating',

  // Meetings
  inspectMeeting: 'orvan-browser:inspect-meeting',
  prepareMeetingAudio: 'orvan-browser:prepare-meeting-audio',
  captureMeetingCaptions: 'orvan-browser:capture-meeting-captions',
  recordMeetingAudio: 'orvan-browser:record-meeting-audio',
  stopMeetingAudio: 'orvan-browser:stop-meeting-audio',

  // Launch at login and default browser
  getLaunchAtLogin: 'orvan-startup:status',
  setLaunchAtLogin: 'orvan-startup:set-enabled',
  getDefaultBrowserRewards: 'orvan-default-browser:rewards-get',
  activateDefaultBrowserRewards: 'orvan-default-browser:rewards-activate',
  consumeDefaultBrowserRewardNotice: 'orvan-default-browser:rewards-consume-notice',
  getDefaultBrowserStatus: 'orvan-default-browser:status',
  makeDefaultBrowser: 'orvan-default-browser:make',

  // Workflow recording
  startWorkflowRecording: 'orvan-workflow-recording:start',
  stopWorkflowRecording: 'orvan-workflow-recording:stop',
  cancelWorkflowRecording: 'orvan-workflow-recording:cancel',

  // Voice, dictation and wake word
  openVoiceAssistant: 'orvan-voice-assistant:open',
  getDictationSettings: 'orvan-dictation:settings',
  setDictationEnabled: 'orvan-dictation:set-enabled',
  openDictationAccessibilitySettings: 'orvan-dictation:open-accessibility-settings',
  restartForDictationPermission: 'orvan-dictation:restart',
  getWakeWordSettings: 'orvan-wake-word:settings',
  setWakeWordEnabled: 'orvan-wake-word:set-enabled',

  // Passwords and secure storage
  restartForSecureStorage: 'orvan-credentials:restart',
  deleteWebsitePassword: 'orvan-passwords:delete',
  updateWebsitePassword: 'orvan-passwords:update',
  getPasswordManagerStatus: 'orvan-passwords:status',
  openPasswordManager: 'orvan-passwords:open-manager',
  reviewPendingPassword: 'orvan-passwords:review',
  setPasswordAutofillEnabled: 'orvan-passwords:set-autofill',
  importChromePasswords: 'orvan-passwords:import-chrome',
  importSafariPasswords: 'orvan-passwords:import-safari',
  importBrowserPasswordCsv: 'orvan-passwords:import-csv',
  resetPasswordSaveExceptions: 'orvan-passwords:reset-exceptions',

  // Site permissions, cookies and privacy
  respondNotificationPermission: 'orvan-browser:notification-permission-response',
  getBrowserNotificationPermission: 'orvan-browser:notification-permission-get',
  setBrowserNotificationPermission: 'orvan-browser:notification-permission-set',
  getBrowserLocationPermission: 'orvan-browser:location-permission-get',
  setBrowserLocationPermission: 'orvan-browser:location-permission-set',
  getBrowserSitePermissions: 'orvan-browser:site-permissions-get',
  setBrowserSitePermission: 'orvan-browser:site-permission-set',
  getCookieControls: 'orvan-browser:cookie-controls-get',
  updateCookieControls: 'orvan-browser:cookie-controls-update',
  allowCookiesForSite: 'orvan-browser:cookie-allow-site',
  getCookieSiteState: 'orvan-browser:cookie-site-state',
  getSitePrivacy: 'orvan-browser:site-privacy-get',
  clearSiteData: 'orvan-browser:site-data-clear',
  showCookieToast: 'orvan-browser:cookie-toast-show',
  hideCookieToast: 'orvan-browser:cookie-toast-hide',
  getCookieAgentHistory: 'orvan-browser:cookie-agent-history',
  clearCookieAgentHistory: 'orvan-browser:cookie-agent-history-clear',
  openBrowserNotificationSettings: 'orvan-browser:notification-settings-open',

  // Writing assistant
  getWritingAgent: 'orvan-writing:settings',
  updateWritingAgent: 'orvan-writing:update-settings',
  setWritingSite: 'orvan-writing:set-site',
  openWritingComposer: 'orvan-writing:composer-open',
  reportWritingComposer: 'orvan-writing:composer-report',
  replyWritingComposer: 'orvan-writing:composer-reply',

  // Application, support and updates
  getAppInfo: 'orvan-app:info',
  checkForUpdates: 'orvan-app:check-updates',
  installUpdate: 'orvan-app:install-update',
  exportDiagnostics: 'orvan-app:export-diagnostics',
  deleteLocalData: 'orvan-app:delete-local-data',
  contactSupport: 'orvan-app:contact-support',
  openInviteEmail: 'orvan-app:open-invite-email',
  openAuthorizationUrl: 'orvan-app:open-authorization-url',
  openExternalUrl: 'orvan-app:open-external-url',
  captureFeedbackScreenshot: 'orvan-app:capture-feedback-screenshot',

  // Browser import and code editor
  chooseSafariImportFolder: 'orvan-browser-import:choose-safari-folder',
  chooseCodexRepository: 'orvan-codex:choose-repository',
  openCodexInVSCode: 'orvan-codex:open-vscode',

  // Internal documents
  consumePendingTaskFeedback: 'orvan-internal:consume-task-feedback',
  internalAction: 'orvan-internal:action',
} as const);

export type HostMethod = keyof typeof BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS;
export type HostMethodChannel = (typeof BRIDGE_ORVAN_BROWSER_METHOD_CHANNELS)[HostMethod];

/** Settings that pages need as plain values while they start: a page waits for the answer instead of getting a promise. */
export const SYNCHRONOUS_HOST_METHODS = Object.freeze([
  'getUiPreference',
  'getUiPreferences',
  'setUiPreference',
  'getTheme',
  'getDiagnosticsEnabled',
  'setDiagnosticsEnabled',
  'getBrowsingActivityEnabled',
  'setBrowsingActivityEnabled',
] as const satisfies readonly HostMethod[]);

export type SynchronousHostMethod = (typeof SYNCHRONOUS_HOST_METHODS)[number];

/** What an internal document may call: it owns the content of its page, never the browser around it, tabs or tasks. */
export const INTERNAL_DOCUMENT_BRIDGE_METHODS: ReadonlySet<string> = new Set<HostMethod>([
  'writeClipboardText',
  'saveSocialImage',
  'saveGeneratedImage',
  'saveResearchReport',
  'downloadTaskPdf',
  'documentFile',
  'revealDownload',
  'getFormAssistance',
  'getPersonalDetails',
  'savePersonalDetails',
  'updateFormAssistance',
  'getUiPreference',
  'setUiPreference',
  'notifyConnectionsChanged',
  'getDiagnosticsEnabled',
  'setDiagnosticsEnabled',
  'getBrowsingActivityEnabled',
  'setBrowsingActivityEnabled',
  'clearBrowsingActivity',
  'getBrowsingInsights',
  'listPages',
  'getHistory',
  'getRecentlyClosed',
  'reopenRecentlyClosed',
  'clearHistory',
  'removeHistory',
  'getDownloads',
  'clearDownloads',
  'removeDownload',
  'controlDownload',
  'getLaunchAtLogin',
  'setLaunchAtLogin',
  'getDefaultBrowserRewards',
  'activateDefaultBrowserRewards',
  'consumeDefaultBrowserRewardNotice',
  'getDefaultBrowserStatus',
  'makeDefaultBrowser',
  'getDictationSettings',
  'setDictationEnabled',
  'openDictationAccessibilitySettings',
  'restartForDictationPermission',
  'getWakeWordSettings',
  'setWakeWordEnabled',
  'restartForSecureStorage',
  'deleteWebsitePassword',
  'updateWebsitePassword',
  'getPasswordManagerStatus',
  'openPasswordManager',
  'reviewPendingPassword',
  'setPasswordAutofillEnabled',
  'importChromePasswords',
  'importSafariPasswords',
  'importBrowserPasswordCsv',
  'resetPasswordSaveExceptions',
  'chooseSafariImportFolder',
  'getAppInfo',
  'checkForUpdates',
  'installUpdate',
  'exportDiagnostics',
  'deleteLocalData',
  'contactSupport',
  'openInviteEmail',
  'openAuthorizationUrl',
  'openExternalUrl',
  'captureFeedbackScreenshot',
  'openBrowserNotificationSettings',
  'consumePendingTaskFeedback',
  'internalAction',
]);
