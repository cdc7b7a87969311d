// What an area of the host is given, and what it may bring.
import type { WithService } from '#shared/areas.ts';
import type { Shell } from '#shell/types/index.ts';
import type { HostDiagnostics } from './app/diagnostics.ts';
import type { HostSettings } from './app/host-settings.ts';
import type { Installation } from './app/installation.ts';
import type { NativeClipboard } from './app/native-clipboard.ts';
import type { PageAutomation } from './app/page-automation.ts';
import type { UiPreferences } from './app/preferences/ui-preferences.ts';
import type { Program } from './app/restart.ts';
import type { ShutDown } from './app/shut-down.ts';
import type { StartStep } from './app/start.ts';
import type { Theme } from './app/theme.ts';
import type { HostAreas } from './areas.ts';
import type { Bridge } from './bridge/bridge.ts';
import type { Processes } from './processes/processes.ts';
import type { HostAnswers, HostListeners } from './processes/requests/handle-runtime-message.ts';
import type { Credentials } from './profile/credentials/credentials.ts';
import type { LocalProfile, ProfileMember } from './profile/local-profile.ts';
import type { AfterActivation } from './profile/profile-requests.ts';

/** The ground that every area stands on. Only `area.ts` sees all of it: it hands its modules what they need. */
export interface Host {
  /**
   * The other areas' services. Read one when you need it: reading it in `create` makes that area first, which
   * fails when it does the same with yours.
   */
  readonly areas: HostAreas;
  readonly installation: Installation;
  readonly settings: HostSettings;
  /** Everything the runtime keeps, whatever the profile. */
  readonly runtimeFolder: string;
  readonly shell: Shell;
  readonly nativeClipboard: NativeClipboard;
  readonly bridge: Bridge;
  readonly processes: Processes;
  readonly profile: LocalProfile;
  readonly preferences: UiPreferences;
  readonly credentials: Credentials;
  readonly theme: Theme;
  readonly diagnostics: HostDiagnostics;
  readonly pageAutomation: PageAutomation;
  readonly shutDown: ShutDown;
  /** Quits in order and starts again; what it is given puts another version in place in between. */
  readonly restart: (replace?: () => Program) => Promise<boolean>;
  readonly quitting: () => boolean;
  /** In a dialog and on the terminal. */
  readonly showError: (title: string, message: string) => Promise<void>;
}

/**
 * What the `create` of an `area.ts` gives. It runs before the engine is up and before a profile is open, on the
 * way to the first window, so it only puts things together. Beside it the file may export `preferences`.
 */
export type HostArea<Service = undefined> = AreaParts & WithService<Service>;

export interface AreaParts {
  /** Runs when all areas exist and no window does: answer host methods and listen to other areas here. */
  readonly connect?: () => void;
  /** What it keeps for each profile. The profile's preferences are open before them. */
  readonly profileMembers?: readonly ProfileMember[];
  readonly profileActivated?: AfterActivation;
  /** To requests of the runtime. Each request is answered by exactly one area. */
  readonly answers?: Partial<HostAnswers>;
  /** To notices of the runtime. */
  readonly listeners?: HostListeners;
  readonly start?: { readonly [Moment in StartMoment]?: readonly StartStep[] };
  /** When the application quits; nothing waits for it. */
  readonly stop?: () => void;
  /** The same for work that the application waits for. */
  readonly finish?: () => Promise<unknown>;
  /** And for work that needs the runtime, which is stopped a few seconds later at the latest. */
  readonly finishWithRuntime?: () => Promise<unknown>;
}

export type StartMoment =
  /** A provisional profile is open; the engine may still be starting. The first window waits for these steps. */
  | 'beforeWindow'
  /** The first window is there and the runtime is ready. The UI becomes usable after these steps. */
  | 'beforePage'
  /** The UI is loaded. The place for whatever can wait. */
  | 'afterPage';
