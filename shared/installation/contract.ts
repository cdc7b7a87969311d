import type { AreaContract, Done } from '../contracts/area-contract.ts';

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
  /** macOS waits for the person's approval in its settings. */
  readonly pending?: boolean;
  readonly error?: boolean;
  /** Only in the answer to a change. */
  readonly ok?: boolean;
  readonly message?: string;
}

/** Whether the application is the default browser, and the monthly credits that this earns. */
export interface DefaultBrowserRewardsSnapshot {
  /** Of two snapshots of one observer, that with the higher revision is the newer. */
  readonly observerId?: string;
  readonly nativeRevision?: number;
  readonly native?: {
    readonly available: boolean;
    readonly isDefault: boolean | null;
    readonly message: string;
  } | null;
  readonly policy?: { readonly enabled: boolean; readonly increaseCredits: number } | null;
  readonly allowance?: {
    readonly eligible?: boolean;
    readonly recurringCredits?: number;
    readonly currentCredits?: number;
    readonly standardCredits?: number;
    readonly defaultCredits?: number;
  } | null;
  readonly busy?: boolean;
  readonly error?: string;
  readonly actionMessage?: string;
}
