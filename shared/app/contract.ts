import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { DesktopProductPolicy } from '../policy/desktop-product-policy.ts';
import type { SiteUrls } from '../policy/site-url-contract.ts';
import type { UiPreferenceKey, UiPreferenceTexts } from './ui-preferences.ts';

/** What the ground offers: choices, theme, clipboard, notices, status and the signed configuration. */
export interface AppContract extends AreaContract {
  methods: {
    getUiPreference(key: UiPreferenceKey): string | null;
    /** All that pages may read, in one answer. */
    getUiPreferences(): UiPreferenceTexts | null;
    /** False when the value is refused. */
    setUiPreference(key: UiPreferenceKey, value: string): boolean;
    getTheme(): ThemeRecord | null;
    /** Null in a build that has nowhere to send reports. */
    getDiagnosticsEnabled(): boolean | null;
    setDiagnosticsEnabled(enabled: boolean): boolean;
    /** With `html`, for where formatted text is pasted. */
    writeClipboardText(text: string, html?: string): Done;
  };
  events: {
    themeChanged: ThemeRecord;
    uiPreferenceChanged: { readonly key: UiPreferenceKey; readonly value: string | null };
    /** Something that the person should know, in one sentence. */
    notice: string;
    /** One that can wait until no other is on view. */
    laterNotice: string;
    /** One that stays until it is pressed: it is told once, and matters later, too. */
    lastingNotice: string;
  };
  routes: {
    'GET /api/status': { result: RuntimeStatus };
    /**
     * Gets the policy, because the person has done something that needs it. Without access, that is set up first, with
     * their consent.
     */
    'POST /api/config/request': { result: { ok: true } };
    'GET /api/config/browser-suggestions': PolicyRoute<'browserAssistantSuggestions'>;
    'GET /api/config/chat-attachments': PolicyRoute<'chatAttachments'>;
    'GET /api/config/product-policy/resumeProcessing': PolicyRoute<'resumeProcessing'>;
    'GET /api/config/product-policy/meetingCapture': PolicyRoute<'meetingCapture'>;
    'GET /api/config/product-policy/taskFeedback': PolicyRoute<'taskFeedback'>;
    'GET /api/config/actions': {
      result: { ok: boolean; commands: Partial<PolicySection<'actionCommands'>>; expiresAt: number };
    };
    'GET /api/config/site-urls': {
      result: { ok: boolean; siteUrls: Partial<SiteUrls>; expiresAt: number; code?: string };
    };
    /** Sends a message to support, as it is. */
    'POST /api/feedback': { body: Partial<Feedback>; result: FeedbackReceipt };
  };
}

/** What somebody writes to support. */
export interface Feedback {
  /** The message's id: the same when it is sent again because no answer came. */
  readonly submissionId: string;
  readonly type: string;
  readonly description: string;
  readonly attachments: readonly object[];
  readonly app: object;
}

export type ThemeMode = 'system' | 'light' | 'dark';
export type ResolvedTheme = 'light' | 'dark';

export interface ThemeRecord {
  readonly mode: ThemeMode;
  readonly resolved: ResolvedTheme;
}

export interface RuntimeStatus {
  readonly ok: true;
  readonly browserConnected: boolean;
  readonly profileDir: string;
  readonly remoteConfig: RemoteConfigStatus;
  readonly providerRecipeCount: number;
}

/** Where the configuration in force comes from, and what went wrong last. */
export interface RemoteConfigStatus {
  readonly source: RemoteConfigSource;
  readonly version: string | null;
  readonly fetchedAt: string | null;
  readonly expiresAt: string | null;
  readonly error?: string;
  readonly authRequired?: true;
}

export type RemoteConfigSource =
  /** What comes with the build: the service has sent none yet. */
  | 'bundled'
  | 'cache'
  /** No longer fresh, but there is no newer one. */
  | 'stale_cache'
  | 'backend'
  /** Cached, and the service has just said that it still holds. */
  | 'validated_cache'
  /** The service does not let this identity in. */
  | 'unavailable';

export interface PolicySnapshot<Policy> {
  readonly policy: Policy | null;
  /** In milliseconds; 0 without a policy. */
  readonly expiresAt: number;
}

export type PolicySection<Kind extends keyof DesktopProductPolicy> = NonNullable<DesktopProductPolicy[Kind]>;

interface PolicyRoute<Kind extends keyof DesktopProductPolicy> {
  result: PolicySnapshot<PolicySection<Kind>> & Done;
}

export interface FeedbackReceipt {
  readonly ok: true;
  readonly id: string;
  /** By which the service knows a message that is sent again. */
  readonly submissionId: string;
  /** False from a service that only keeps the message. */
  readonly reachesSupport: boolean;
}
