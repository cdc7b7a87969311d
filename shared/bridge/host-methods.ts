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
  /** Whether internal documents may call it too. They own the content of their page, never the browser around it, tabs or tasks. */
  readonly internal: boolean;
}

type Methods = Declared<'methods'>;
type ForEach<Parameter extends readonly unknown[], Fact> = { readonly [Index in keyof Parameter]: Fact };

/** The kinds that make something else of what doesn't fit them, with what they are for. */
interface Kept {
  text: string;
  textOrDefault: string;
  textOrSummary: string;
  number: number;
  flag: boolean;
  unlessFalse: boolean;
  list: readonly unknown[];
  object: object;
  options: object;
  bytes: Uint8Array;
  picture: string;
  epochs: object;
  importContext: string;
  importBrowser: string;
}

/** What some kinds put where nothing is given. */
interface Filled {
  textOrDefault: 'default';
  textOrSummary: 'summary';
  importContext: 'preferences';
  importBrowser: 'chrome';
}

/** A text taken as a `flag` would reach the host as `false`, and a word may only become another that its parameter takes. */
type TakenFor<Given> = {
  [Kind in Taken]: Kind extends keyof Kept
    ? unknown extends Given
      ? Kind
      : [NonNullable<Given>] extends [Kept[Kind]]
        ? [Kind extends keyof Filled ? Filled[Kind] : never] extends [Given]
          ? Kind
          : never
        : never
    : Kind;
}[Taken];
type EachTaken<Parameter extends readonly unknown[]> = {
  readonly [Index in keyof Parameter]: TakenFor<Parameter[Index]>;
};
type RowFor<Parameter extends readonly unknown[]> = HostMethodRow &
  (Parameter extends readonly []
    ? { readonly takes?: never; readonly asRecord?: never }
    : { readonly takes: EachTaken<Parameter>; readonly asRecord?: ForEach<Parameter, string> });

/** A row for each method of the contracts, with as many `takes` as it has parameters. */
export type HostMethodRows = {
  readonly [Method in keyof Methods]: RowFor<Required<Parameters<Methods[Method]>>>;
};

/** Every host method that a trusted page may call over the bridge. The handshake lists them in this order. */
export const HOST_METHODS = {
  // Window
  closeWindow: { channel: 'orvan-window:close', internal: false },
  minimizeWindow: { channel: 'orvan-window:minimize', internal: false },
  toggleMaximizeWindow: { channel: 'orvan-window:toggle-maximize', internal: false },
  getWindowState: { channel: 'orvan-window:get-state', internal: false },
  setOnboardingWindow: { channel: 'orvan-window:onboarding', takes: ['flag'], internal: false },
  closeEmptyWindow: { channel: 'orvan-window:close-if-empty', internal: false },

  // Clipboard, files and documents
  writeClipboardText: { channel: 'orvan-clipboard:write-text', takes: ['text', 'ifGiven'], internal: true },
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
  writtenFile: { channel: 'orvan-documents:written-file', takes: ['options'], internal: false },
  revealDownload: { channel: 'orvan-downloads:reveal', takes: ['text'], internal: true },

  // Form assistance and personal details
  getFormAssistance: { channel: 'orvan-forms:preferences', internal: true },
  getPersonalDetails: { channel: 'orvan-forms:personal-details', internal: true },
  savePersonalDetails: { channel: 'orvan-forms:save-personal-details', takes: ['asIs'], internal: true },
  updateFormAssistance: { channel: 'orvan-forms:update-preferences', takes: ['asIs'], internal: true },

  // Preferences, theme, diagnostics, browsing time, connections, feedback
  openFeedback: { channel: 'orvan-feedback:open', internal: false },
  getUiPreference: {
    channel: 'orvan-ui-preferences:get',
    takes: ['asIs'],
    synchronous: true,
    internal: true,
  },
  getUiPreferences: { channel: 'orvan-ui-preferences:get-all', synchronous: true, internal: false },
  setUiPreference: {
    channel: 'orvan-ui-preferences:set',
    takes: ['asIs', 'asIs'],
    synchronous: true,
    internal: true,
  },
  notifyConnectionsChanged: { channel: 'orvan-connections:changed', internal: true },
  getTheme: { channel: 'orvan-theme:get', synchronous: true, internal: false },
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
  open: { channel: 'orvan-browser:open', takes: ['asIs'], internal: false },
  create: { channel: 'orvan-browser:create', takes: ['asIs'], internal: false },
  show: { channel: 'orvan-browser:show', takes: ['asIs'], internal: false },
  beginSurfacePresentation: { channel: 'orvan-browser:surface-begin', takes: ['asIs'], internal: false },
  commitSurfacePresentation: { channel: 'orvan-browser:surface-commit', takes: ['asIs'], internal: false },
  cancelSurfacePresentation: { channel: 'orvan-browser:surface-cancel', takes: ['text'], internal: false },
  suspendSurfacePresentation: {
    channel: 'orvan-browser:surface-suspend',
    takes: ['options'],
    internal: false,
  },
  resumeSurfacePresentation: { channel: 'orvan-browser:surface-resume', takes: ['options'], internal: false },
  resizeSurfacePresentation: { channel: 'orvan-browser:surface-resize', takes: ['options'], internal: false },
  getSurfacePresentation: { channel: 'orvan-browser:surface-state', internal: false },
  setPageOpenings: { channel: 'orvan-browser:page-openings', takes: ['list'], internal: false },
  focusPage: { channel: 'orvan-browser:focus-page', internal: false },
  navigate: { channel: 'orvan-browser:navigate', takes: ['asIs'], internal: false },
  getReloadMenuState: { channel: 'orvan-browser:reload-menu-state', takes: ['text'], internal: false },
  reloadWithMode: { channel: 'orvan-browser:reload-with-mode', takes: ['text', 'text'], internal: false },

  // Casting
  getCastState: { channel: 'orvan-cast:state', internal: false },
  showCastMenu: { channel: 'orvan-cast:show-menu', internal: false },
  getCastOptions: { channel: 'orvan-cast:options', takes: ['asIs'], internal: false },
  startDeviceCast: { channel: 'orvan-cast:start-device', takes: ['asIs'], internal: false },
  openCastScreenSettings: { channel: 'orvan-cast:screen-settings', internal: false },
  stopCast: { channel: 'orvan-cast:stop', internal: false },

  // Pages and tabs
  listPages: { channel: 'orvan-browser:list-pages', internal: true },
  setActiveSpace: { channel: 'orvan-browser:set-active-space', takes: ['text'], internal: false },
  setPageSpace: { channel: 'orvan-browser:set-page-space', takes: ['text', 'text'], internal: false },
  setPageTaskOwner: {
    channel: 'orvan-browser:set-page-task-owner',
    takes: ['text', 'text'],
    internal: false,
  },
  revealMediaPage: { channel: 'orvan-browser:reveal-media-page', takes: ['text'], internal: false },
  getMediaPlayback: { channel: 'orvan-browser:media-playback', internal: false },
  duckMediaPlayback: { channel: 'orvan-browser:media-duck', takes: ['text'], internal: false },
  restoreMediaPlayback: { channel: 'orvan-browser:media-restore', takes: ['text'], internal: false },
  reorderPages: { channel: 'orvan-browser:reorder-pages', takes: ['asIs'], internal: false },
  zoom: { channel: 'orvan-browser:zoom', takes: ['asIs'], internal: false },
  openDevTools: { channel: 'orvan-browser:open-devtools', takes: ['text'], internal: false },
  keepTypedAddress: {
    channel: 'orvan-browser:keep-typed-address',
    takes: ['text', 'text'],
    internal: false,
  },
  minimizePage: { channel: 'orvan-browser:minimize-page', takes: ['asIs'], internal: false },
  askToLeavePages: { channel: 'orvan-browser:ask-to-leave-pages', takes: ['asIs'], internal: false },
  closePage: { channel: 'orvan-browser:close-page', takes: ['asIs'], internal: false },
  focusShell: { channel: 'orvan-browser:focus-shell', takes: ['ifGiven'], internal: false },
  hide: { channel: 'orvan-browser:hide', takes: ['asIs'], internal: false },
  resize: { channel: 'orvan-browser:resize', takes: ['asIs'], internal: false },
  snapshot: { channel: 'orvan-browser:snapshot', takes: ['asIs'], internal: false },
  inspectPage: { channel: 'orvan-browser:inspect-page', takes: ['asIs'], internal: false },

  // Tear-off, task windows and task sessions
  detachPage: { channel: 'orvan-browser:detach-page', takes: ['text', 'options'], internal: false },
  beginTabTearOff: {
    channel: 'orvan-browser:tab-tear-off-begin',
    takes: ['text', 'options', 'orNull'],
    internal: false,
  },
  endTabTearOff: { channel: 'orvan-browser:tab-tear-off-end', takes: ['orNull'], internal: false },
  detachTask: { channel: 'orvan-task:detach', takes: ['text', 'options', 'orNull'], internal: false },
  getTaskSession: { channel: 'orvan-task:session', takes: ['text'], internal: false },
  claimTaskSession: { channel: 'orvan-task:claim', takes: ['text', 'options'], internal: false },
  publishTaskInteraction: {
    channel: 'orvan-task:publish-interaction',
    takes: ['text', 'orNull', 'epochs'],
    internal: false,
  },
  submitTaskInteraction: {
    channel: 'orvan-task:submit-interaction',
    takes: ['text', 'orNull'],
    internal: false,
  },
  publishTaskState: { channel: 'orvan-task:publish-state', takes: ['text', 'orNull'], internal: false },
  notifyTask: { channel: 'orvan-task:notify', takes: ['asIs'], internal: false },
  keepUnsentTexts: { channel: 'orvan-task:keep-unsent-texts', takes: ['list'], internal: false },
  takeUnsentTexts: { channel: 'orvan-task:take-unsent-texts', internal: false },
  keepUnsentFile: { channel: 'orvan-task:keep-unsent-file', takes: ['text', 'text'], internal: false },
  readUnsentFile: { channel: 'orvan-task:read-unsent-file', takes: ['text'], internal: false },
  keepUnsentFields: {
    channel: 'orvan-task:keep-unsent-fields',
    takes: ['text', 'object', 'object'],
    internal: true,
  },
  readUnsentFields: { channel: 'orvan-task:read-unsent-fields', takes: ['text'], internal: true },

  // History, recently closed and downloads
  getAddressSuggestions: {
    channel: 'orvan-browser:address-suggestions',
    takes: ['asIs', 'asIs'],
    internal: false,
  },
  getHistory: { channel: 'orvan-browser:history', takes: ['options'], internal: true },
  getWindowKeys: { channel: 'orvan-browser:window-keys', internal: false },
  getRecentlyClosed: { channel: 'orvan-browser:recently-closed', internal: true },
  reopenRecentlyClosed: {
    channel: 'orvan-browser:recently-closed-reopen',
    takes: ['number', 'options'],
    internal: true,
  },
  clearHistory: { channel: 'orvan-browser:history-clear', internal: true },
  removeHistory: { channel: 'orvan-browser:history-remove', takes: ['list'], internal: true },
  getDownloads: { channel: 'orvan-browser:downloads', takes: ['options'], internal: true },
  clearDownloads: { channel: 'orvan-browser:downloads-clear', internal: true },
  removeDownload: { channel: 'orvan-browser:downloads-remove', takes: ['text'], internal: true },
  controlDownload: { channel: 'orvan-browser:download-control', takes: ['text', 'text'], internal: true },

  // Page composer and floating Ask
  setComposer: { channel: 'orvan-browser:set-composer', takes: ['asIs'], internal: false },
  setAskFloating: { channel: 'orvan-browser:set-ask-floating', takes: ['asIs'], internal: false },

  // Meetings
  inspectMeeting: { channel: 'orvan-browser:inspect-meeting', takes: ['text'], internal: false },
  prepareMeetingAudio: { channel: 'orvan-browser:prepare-meeting-audio', takes: ['text'], internal: false },
  captureMeetingCaptions: {
    channel: 'orvan-browser:capture-meeting-captions',
    takes: ['text'],
    internal: false,
  },
  recordMeetingAudio: {
    channel: 'orvan-browser:record-meeting-audio',
    takes: ['text', 'text', 'text'],
    internal: false,
  },
  stopMeetingAudio: { channel: 'orvan-browser:stop-meeting-audio', internal: false },
  forgetMeetingAudio: { channel: 'orvan-browser:forget-meeting-audio', takes: ['text'], internal: false },
  writeMeetingAudioAgain: { channel: 'orvan-browser:write-meeting-audio-again', internal: false },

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
  startWorkflowRecording: { channel: 'orvan-workflow-recording:start', internal: false },
  stopWorkflowRecording: { channel: 'orvan-workflow-recording:stop', internal: false },
  cancelWorkflowRecording: { channel: 'orvan-workflow-recording:cancel', internal: false },

  // Voice, dictation and wake word
  openVoiceAssistant: { channel: 'orvan-voice-assistant:open', internal: false },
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
    internal: false,
  },
  getBrowserNotificationPermission: {
    channel: 'orvan-browser:notification-permission-get',
    takes: ['text'],
    internal: false,
  },
  setBrowserNotificationPermission: {
    channel: 'orvan-browser:notification-permission-set',
    takes: ['text', 'text'],
    asRecord: ['origin', 'decision'],
    internal: false,
  },
  getBrowserLocationPermission: {
    channel: 'orvan-browser:location-permission-get',
    takes: ['text'],
    internal: false,
  },
  setBrowserLocationPermission: {
    channel: 'orvan-browser:location-permission-set',
    takes: ['text', 'text'],
    asRecord: ['origin', 'decision'],
    internal: false,
  },
  getBrowserSitePermissions: {
    channel: 'orvan-browser:site-permissions-get',
    takes: ['text'],
    internal: false,
  },
  setBrowserSitePermission: {
    channel: 'orvan-browser:site-permission-set',
    takes: ['text', 'text', 'text'],
    asRecord: ['origin', 'permission', 'decision'],
    internal: false,
  },
  offerTypedSignIn: {
    channel: 'orvan-browser:typed-sign-in',
    takes: ['text', 'text', 'text'],
    asRecord: ['origin', 'username', 'password'],
    internal: false,
  },
  getCookieControls: { channel: 'orvan-browser:cookie-controls-get', internal: false },
  updateCookieControls: {
    channel: 'orvan-browser:cookie-controls-update',
    takes: ['object'],
    internal: false,
  },
  allowCookiesForSite: {
    channel: 'orvan-browser:cookie-allow-site',
    takes: ['text', 'unlessFalse'],
    internal: false,
  },
  getCookieSiteState: { channel: 'orvan-browser:cookie-site-state', takes: ['text'], internal: false },
  getSitePrivacy: {
    channel: 'orvan-browser:site-privacy-get',
    takes: ['text', 'textOrSummary'],
    internal: false,
  },
  clearSiteData: { channel: 'orvan-browser:site-data-clear', takes: ['text'], internal: false },
  showCookieToast: { channel: 'orvan-browser:cookie-toast-show', takes: ['object'], internal: false },
  hideCookieToast: { channel: 'orvan-browser:cookie-toast-hide', takes: ['object'], internal: false },
  getCookieAgentHistory: { channel: 'orvan-browser:cookie-agent-history', internal: false },
  clearCookieAgentHistory: { channel: 'orvan-browser:cookie-agent-history-clear', internal: false },
  openBrowserNotificationSettings: { channel: 'orvan-browser:notification-settings-open', internal: true },

  // Writing assistant
  getWritingAgent: { channel: 'orvan-writing:settings', internal: false },
  updateWritingAgent: { channel: 'orvan-writing:update-settings', takes: ['object'], internal: false },
  setWritingSite: { channel: 'orvan-writing:set-site', takes: ['object'], internal: false },
  openWritingComposer: { channel: 'orvan-writing:composer-open', takes: ['object'], internal: false },
  reportWritingComposer: { channel: 'orvan-writing:composer-report', takes: ['object'], internal: false },
  replyWritingComposer: { channel: 'orvan-writing:composer-reply', takes: ['object'], internal: false },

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
  chooseCodexRepository: { channel: 'orvan-codex:choose-repository', internal: false },
  openCodexInVSCode: { channel: 'orvan-codex:open-vscode', takes: ['asIs'], internal: false },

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
