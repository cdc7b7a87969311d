import type { HostMethod, SynchronousHostMethod } from '#shared/bridge/host-methods.ts';
import type { PageConnection } from '#shell/types/index.ts';
import type { BridgeCalls } from './bridge-calls.in-page.ts';
import type { BridgeEvents } from './bridge-events.in-page.ts';

export interface HostApiTables {
  /** As the host reports it: "darwin", "win32", "linux". */
  readonly platform: string;
  /** The methods that the host answers. Pages look whether a function is there before they offer what it does. */
  readonly methods: readonly string[];
  /** The channels of the methods that block the page. */
  readonly synchronous: Readonly<Record<SynchronousHostMethod, string>>;
  readonly events: readonly string[];
}

/**
 * The host as pages see it: a function for each of its methods and an `on…` for each of its events. What callers
 * leave out or get wrong is put right here, so that the host's operations can count on what they get.
 *
 * Runs in UI pages as source text: self-contained.
 */
export function createHostApi(
  connection: PageConnection,
  calls: BridgeCalls,
  events: BridgeEvents,
  tables: HostApiTables,
): Readonly<Record<string, unknown>> {
  type Shape = (value: unknown) => unknown;
  type BridgeMethod = Exclude<HostMethod, SynchronousHostMethod>;

  const asIs: Shape = (value) => value;
  const text: Shape = (value) => (value ? String(value) : '');
  const textOr =
    (fallback: string): Shape =>
    (value) =>
      String(value || fallback);
  const flag: Shape = (value) => value === true;
  const options: Shape = (value) => value || {};
  const object = (value: unknown): object => (typeof value === 'object' && value !== null ? value : {});
  const orNull: Shape = (value) => value || null;

  /** The parameters of the methods that have any. Whatever else a page passes stays behind. */
  const parameters: readonly (readonly [readonly Shape[], readonly BridgeMethod[]])[] = [
    [
      [asIs],
      [
        'savePersonalDetails',
        'updateFormAssistance',
        'open',
        'create',
        'show',
        'beginSurfacePresentation',
        'commitSurfacePresentation',
        'navigate',
        'getCastOptions',
        'startDeviceCast',
        'reorderPages',
        'zoom',
        'minimizePage',
        'closePage',
        'hide',
        'resize',
        'snapshot',
        'inspectPage',
        'notifyTask',
        'setComposer',
        'setAskFloating',
        'setLaunchAtLogin',
        'consumeDefaultBrowserRewardNotice',
        'updateWebsitePassword',
        'openCodexInVSCode',
      ],
    ],
    [
      [text],
      [
        'writeClipboardText',
        'revealDownload',
        'cancelSurfacePresentation',
        'setActiveSpace',
        'revealMediaPage',
        'getTaskSession',
        'removeDownload',
        'getReloadMenuState',
        'openDevTools',
        'inspectMeeting',
        'prepareMeetingAudio',
        'captureMeetingCaptions',
        'contactSupport',
        'openAuthorizationUrl',
        'openExternalUrl',
        'getBrowserNotificationPermission',
        'getBrowserLocationPermission',
        'getBrowserSitePermissions',
        'getCookieSiteState',
        'clearSiteData',
        'duckMediaPlayback',
        'restoreMediaPlayback',
      ],
    ],
    [
      [text, text],
      [
        'setPageSpace',
        'setPageTaskOwner',
        'controlDownload',
        'reloadWithMode',
        'openInviteEmail',
        'recordMeetingAudio',
      ],
    ],
    [
      [flag],
      ['setOnboardingWindow', 'setDictationEnabled', 'setPasswordAutofillEnabled', 'setWakeWordEnabled'],
    ],
    [
      [options],
      [
        'saveResearchReport',
        'documentFile',
        'downloadTaskPdf',
        'getBrowsingInsights',
        'suspendSurfacePresentation',
        'resumeSurfacePresentation',
        'resizeSurfacePresentation',
        'getHistory',
        'getDownloads',
        'getDefaultBrowserRewards',
        'activateDefaultBrowserRewards',
        'internalAction',
      ],
    ],
    [
      [object],
      [
        'updateCookieControls',
        'updateWritingAgent',
        'setWritingSite',
        'openWritingComposer',
        'reportWritingComposer',
        'replyWritingComposer',
        'showCookieToast',
        'hideCookieToast',
      ],
    ],
    [
      [text, options],
      ['detachPage', 'claimTaskSession'],
    ],
    [
      [text, options, orNull],
      ['beginTabTearOff', 'detachTask'],
    ],
    [[orNull], ['endTabTearOff']],
    [
      [text, orNull],
      ['submitTaskInteraction', 'publishTaskState'],
    ],
    [[text, orNull, epochs], ['publishTaskInteraction']],
    [[asIs, asIs], ['getAddressSuggestions']],
    [[text, textOr('summary')], ['getSitePrivacy']],
    [[Number], ['reopenRecentlyClosed']],
    [[(urls) => (Array.isArray(urls) ? urls : [])], ['removeHistory']],
    [[text, importContext, importBrowser], ['importChromePasswords']],
    [[text, (allowed) => allowed !== false], ['allowCookiesForSite']],
  ];

  /** Methods whose parameters travel as the fields of one record. */
  const recordFields: Readonly<Partial<Record<BridgeMethod, Readonly<Record<string, Shape>>>>> = {
    saveSocialImage: { bytes: pictureBytes, filename: text },
    saveGeneratedImage: {
      bytes: (bytes) => (bytes instanceof Uint8Array ? bytes : new Uint8Array()),
      filename: text,
    },
    deleteWebsitePassword: { origin: text, username: text },
    respondNotificationPermission: { requestId: asIs, decision: textOr('default') },
    setBrowserNotificationPermission: { origin: text, decision: text },
    setBrowserLocationPermission: { origin: text, decision: text },
    setBrowserSitePermission: { origin: text, permission: text, decision: text },
  };

  /** Out of a data URL: written as text, a large picture would be more than the bridge takes. */
  function pictureBytes(dataUrl: unknown): Uint8Array {
    const [type = '', base64 = ''] = String(dataUrl).split(';base64,', 2);
    if (!/^data:image\/(png|jpeg|webp)$/i.test(type)) return new Uint8Array();
    try {
      const binary = atob(base64);
      const bytes = new Uint8Array(binary.length);
      for (let index = 0; index < binary.length; index++) bytes[index] = binary.charCodeAt(index);
      return bytes;
    } catch {
      return new Uint8Array();
    }
  }

  function epochs(value: unknown): Record<string, number> {
    const given = Object.entries(object(value));
    return Object.fromEntries(
      given.filter(
        ([name, epoch]) => ['draftEpoch', 'expectedEpoch'].includes(name) && Number.isInteger(epoch),
      ),
    );
  }

  function importContext(value: unknown): string {
    return value === 'onboarding' ? 'onboarding' : 'preferences';
  }

  function importBrowser(value: unknown): string {
    return value === undefined ? 'chrome' : String(value);
  }

  function bridgeMethods(): Record<string, unknown> {
    const shapes = new Map<string, readonly Shape[]>();
    for (const [shaping, methods] of parameters) for (const method of methods) shapes.set(method, shaping);
    return Object.fromEntries(
      tables.methods.map((method) => [method, methodOf(method, (given) => shape(shapes.get(method), given))]),
    );
  }

  function shape(shapes: readonly Shape[] = [], given: readonly unknown[]): unknown[] {
    return shapes.map((shape, index) => shape(given[index]));
  }

  function methodOf(method: string, argumentsOf: (given: readonly unknown[]) => readonly unknown[]) {
    return (...given: unknown[]) => calls.sendCall('orvanBrowser', method, argumentsOf(given));
  }

  function recordMethods(): Record<string, unknown> {
    return Object.fromEntries(
      Object.entries(recordFields).map(([method, fields]) => {
        const names = Object.keys(fields);
        return [
          method,
          methodOf(method, (given) => {
            const values = shape(Object.values(fields), given);
            return [Object.fromEntries(names.map((name, index) => [name, values[index]]))];
          }),
        ];
      }),
    );
  }

  function settings(): Record<SynchronousHostMethod, unknown> {
    const ask = (method: SynchronousHostMethod, ...args: unknown[]) =>
      connection.ask(tables.synchronous[method], ...args);
    let hasRead = false;
    let allRead: ReadonlyMap<string, unknown> | undefined;

    /** A page that starts reads some twenty preferences, and waits for each answer: the second one brings all. */
    function getUiPreference(key: unknown): unknown {
      if (hasRead) {
        allRead ??= new Map(Object.entries(object(ask('getUiPreferences'))));
        return allRead.get(String(key)) ?? null;
      }
      hasRead = true;
      // As soon as anything else can happen, they may be out of date.
      queueMicrotask(() => {
        hasRead = false;
        allRead = undefined;
      });
      return ask('getUiPreference', key);
    }

    return {
      getUiPreference,
      getUiPreferences: () => ask('getUiPreferences'),
      setUiPreference(key: unknown, value: unknown) {
        allRead = undefined;
        return ask('setUiPreference', key, value);
      },
      getTheme: () => ask('getTheme'),
      getDiagnosticsEnabled: () => ask('getDiagnosticsEnabled'),
      setDiagnosticsEnabled: (enabled: unknown) => ask('setDiagnosticsEnabled', flag(enabled)),
      getBrowsingActivityEnabled: () => ask('getBrowsingActivityEnabled'),
      setBrowsingActivityEnabled: (enabled: unknown) => ask('setBrowsingActivityEnabled', flag(enabled)),
    };
  }

  function subscriptions(): Record<string, unknown> {
    return Object.fromEntries(
      tables.events.map((event) => [
        `on${event.charAt(0).toUpperCase()}${event.slice(1)}`,
        (listener: unknown) => events.onBridgeEvent(event, listener),
      ]),
    );
  }

  const functions = {
    ...bridgeMethods(),
    ...recordMethods(),
    // Without options there is no argument at all: the host then takes the page that is shown.
    focusShell: methodOf('focusShell', ([given]) => (given ? [given] : [])),
    ...settings(),
  };
  const answered = Object.entries(functions).filter(([method]) => tables.methods.includes(method));
  return Object.freeze({
    platform: tables.platform,
    ...Object.fromEntries(answered),
    ...subscriptions(),
  });
}
