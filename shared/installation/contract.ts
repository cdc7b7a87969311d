import type { AreaContract, Done } from '../contracts/area-contract.ts';
import type { DefaultBrowserStatus } from '../processes/messages.ts';

export interface InstallationContract extends AreaContract {
  methods: {
    checkForUpdates(): Done & { readonly state: UpdaterState };
    /** The application quits when this works. */
    installUpdate(): Done & { readonly state: UpdaterState };
    getLaunchAtLogin(): LaunchAtLoginStatus;
    setLaunchAtLogin(enabled: boolean): LaunchAtLoginStatus;
    getDefaultBrowserRewards(options: { readonly force?: boolean }): DefaultBrowserRewardsSnapshot;
    /** Opens the system's setting, and confirms the reward once the application is the default. */
    activateDefaultBrowserRewards(options: object): DefaultBrowserRewardsSnapshot;
    /** Marks a notice as shown or dismissed. False when nothing changed: only one page may show a notice. */
    consumeDefaultBrowserRewardNotice(notice: HomeNoticeChange): boolean;
    getDefaultBrowserStatus(): DefaultBrowserStatus;
    makeDefaultBrowser(): DefaultBrowserChange | null;
  };
  events: {
    updateStatus: UpdaterState;
    defaultBrowserRewards: DefaultBrowserRewardsSnapshot;
  };
}

export interface UpdaterState {
  readonly enabled: boolean;
  readonly status:
    | 'idle'
    | 'checking'
    | 'downloading'
    | 'current'
    | 'ready'
    | 'installing'
    | 'error'
    | 'unavailable'
    | 'managed';
  /** A sentence for the person. */
  readonly message: string;
  /** The version that is being downloaded, ready or installed. */
  readonly availableVersion: string | null;
  /** Of the download, from 0 to 100. */
  readonly progressPercent: number | null;
}

export interface LaunchAtLoginStatus {
  readonly available: boolean;
  readonly enabled: boolean;
  /** The system has an item for it, approved or not. */
  readonly registered?: boolean;
  /** macOS waits for the person's approval in its settings. */
  readonly pending?: boolean;
  readonly error?: boolean;
  /** Only in the answer to a change. */
  readonly ok?: boolean;
  readonly message?: string;
}

/** Said when the hosted service doesn't answer about the credits. */
export const CREDITS_UNKNOWN =
  'We couldn’t check your monthly credits. We’ll try again when you’re connected.';

/** Whether web links open in the application, and how the person's wish that they do went. */
export interface DefaultBrowserChange extends Omit<DefaultBrowserStatus, 'ok'> {
  readonly ok: boolean;
  /** The person is finishing it in the system's settings. */
  readonly pending?: boolean;
  readonly settingsOpened?: boolean;
  readonly settingsUrl?: string;
  /** The system took the application in as one that opens web links. */
  readonly registrationAccepted?: boolean;
}

/** Whether the application is the default browser, and the monthly credits that this earns. */
export interface DefaultBrowserRewardsSnapshot extends BrowserAllowance {
  /** Who made the snapshot. Of two by one observer, that with the higher revision is the newer. */
  readonly observerId: string;
  readonly nativeRevision: number;
  readonly loading: boolean;
  /** Null until the system has been asked. */
  readonly native: DefaultBrowserChange | null;
  /** How things stand with the service. It is asked no more by itself once it is blocked or unsupported. */
  readonly accessState: 'waiting' | 'ready' | 'recoverable' | 'blocked' | 'unsupported';
  readonly error: string;
  readonly busy: boolean;
  /** What came of the last change that the person asked for. */
  readonly actionMessage: string;
  readonly actionError: string;
  /** What Home may show now. */
  readonly homePopup: HomeNotice | null;
}

/** The monthly credits as the hosted service describes them. */
export interface BrowserAllowance {
  readonly accountId?: string | null;
  readonly policy?: BrowserOffer | null;
  /** The public offer, for whoever has no account yet. */
  readonly displayOffer?: BrowserOffer | null;
  readonly allowance?: {
    readonly recurringCredits?: number;
    readonly currentCredits?: number;
    readonly standardCredits?: number;
    readonly defaultCredits?: number;
    readonly emailVerified?: boolean;
    /** The service counts this device as one that has the application for its default browser. */
    readonly deviceEligible?: boolean;
    /** The account gets the credits. */
    readonly eligible?: boolean;
  } | null;
  /** The receipt of an increase. */
  readonly confirmation?: { readonly id: string; readonly monthlyCredits: number } | null;
  readonly balance?: { readonly nextRenewalAt?: string } | null;
}

export interface BrowserOffer {
  readonly enabled: boolean;
  readonly increaseCredits?: number;
}

export interface HomeNotice {
  readonly id: string;
  /** The notice whose place it takes. */
  readonly slotId?: string;
  readonly launchId?: string;
  readonly accountId: string | null;
  readonly variant: 'native-offer' | 'offer' | 'setup' | 'already-default' | 'updated';
  readonly dismissed: boolean;
  readonly shown: boolean;
  /** The page that shows it. */
  readonly ownerId: string | null;
  readonly increaseCredits?: number;
  readonly monthlyCredits?: number;
}

export interface HomeNoticeChange {
  readonly action: 'show' | 'dismiss' | 'dismiss-launch';
  readonly id?: string;
  readonly ownerId?: string;
  readonly expectedAccountId?: string | null;
}
