import type { JsonRecord } from '../checks.ts';
import type { AreaContract, Done, Ok } from '../contracts/area-contract.ts';
import type { HostedReplyAt, WebHandoff } from '../contracts/hosted-replies.ts';
import type { UpdaterState } from '../installation/contract.ts';
import type { AccountFailure, AccountStatus, RecoveryRequest, SentVerification } from './account.ts';

export interface SettingsContract extends AreaContract {
  methods: {
    openFeedback(): Done;
    consumePendingTaskFeedback(): { readonly description?: string } | null;
    getAppInfo(): AppInfo;
    /** Saves the diagnostics where the person chooses. */
    exportDiagnostics(): Ok<{ filePath: string }> | { readonly ok: false; readonly canceled: true };
    /** Deletes all that the application keeps on this computer. It ends meanwhile, so no answer is ever seen. */
    deleteLocalData(): Done;
    restartForSecureStorage(): Done;
    /** Opens a new message in the system's mail program, and so does `openInviteEmail`. */
    contactSupport(subject: string): Done;
    openInviteEmail(email: string, referralUrl: string): Done & { readonly error?: string };
    captureFeedbackScreenshot(): Done & { readonly dataUrl?: string; readonly error?: string };
  };
  routes: {
    'GET /api/account': { result: Ok<{ account: AccountStatus }> };
    'POST /api/account/request-email-verification': {
      body: { email: string };
      result: Ok<{ result: SentVerification }> | (AccountFailure & { ok: false });
    };
    /** Signs the built-in browser in to the account pages at this address. */
    'POST /api/account/hosted-session': { body: { url: string }; result: { ok: true } };
    'POST /api/account/web-handoff': {
      result: Ok<{ handoff: WebHandoff }>;
    };
    'POST /api/account/recovery/request': {
      body: { email: string };
      result: Ok<{ result: RecoveryRequest }>;
    };
    'POST /api/account/recovery/complete': {
      body: { challengeId: string; code: string };
      result: Ok<{ result: object }>;
    };
    /** Forgets the device's access; the account stays. */
    'POST /api/release/reset-access': { result: Ok<{ reset: true }> };
    /** Deletes the hosted account, then the access to it. */
    'DELETE /api/release/access': { result: Ok<{ deleted?: unknown; reason?: unknown }> };
    'POST /api/referrals': {
      result: Ok<{ referral: { readonly available: boolean } & HostedReplyAt<'/usage/v1/referrals'> }>;
    };
    'GET /api/billing/default-browser': { result: RewardAnswer };
    /**
     * With an `observation` it reports whether the application is the default browser, and the host is asked what is
     * true. Without one it only asks for the credits.
     */
    'POST /api/billing/default-browser': {
      body: { observation?: string; expectedAccountId?: string };
      result: RewardAnswer;
    };
  };
}

/** What the application thinks with: the hosted service's language model, the person's own, or nothing. */
export type LanguageModel = 'service' | 'own' | 'none';

export interface AppInfo {
  readonly version: string;
  readonly environment: string;
  readonly releaseChannel: string;
  readonly distribution: 'mac_app_store' | 'windows_store' | 'direct';
  readonly packaged: boolean;
  /** What starts this copy from a terminal. */
  readonly startCommand: string;
  readonly workflowRecordingEnabled: boolean;
  readonly updater: UpdaterState;
  /** The service came along with the application: the account is on this machine only, and nobody else can reach it. */
  readonly usesOwnService: boolean;
  readonly languageModel: LanguageModel;
  /** False when nothing is connected that writes down speech. */
  readonly canTranscribe: boolean;
  /** Each is empty when the build has none. */
  readonly privacyUrl: string;
  readonly supportUrl: string;
  readonly securityUrl: string;
  readonly accountUrl: string;
}

/** The monthly credits for being the default browser, as the billing service describes them. */
type RewardAnswer =
  | Ok<{ result: JsonRecord }>
  | {
      readonly ok: false;
      readonly error: string;
      readonly code: string;
      /** There is no access yet, which is no failure to show. */
      readonly waiting: boolean;
      readonly displayOffer: { readonly enabled: boolean; readonly increaseCredits: number } | null;
      readonly automaticRetryAllowed: boolean;
    };
