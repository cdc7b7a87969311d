import type { AreaContract, Done } from '../contracts/area-contract.ts';

export interface CastingContract extends AreaContract {
  methods: {
    getCastState(): CastState;
    /** Settles when the menu has closed. */
    showCastMenu(): Done;
    getCastOptions(options?: { readonly includeSources?: boolean }): CastPanelData;
    startDeviceCast(request: DeviceCastRequest): CastStart;
    /** Offers the system's settings for screen recording. */
    openCastScreenSettings(): void;
    stopCast(): Done;
  };
  events: {
    castState: CastState;
  };
}

export type CastKind = 'tab' | 'screen' | 'window';

export interface CastState {
  readonly casting: boolean;
  readonly kind?: CastKind;
  /** What is cast, in the words of its title. */
  readonly label?: string;
  /** The receiver doesn't play yet. */
  readonly connecting?: true;
  /** The receiver's name. */
  readonly device?: string;
}

/** Names what to cast; a screen or window by its id. */
export interface CastChoice {
  readonly kind: CastKind;
  readonly sourceId?: string | undefined;
}

export interface DeviceCastRequest extends CastChoice {
  readonly deviceId: string;
}

export type CastStart =
  | { readonly ok: true; readonly state: CastState }
  | {
      readonly ok: false;
      readonly error: string;
      /** It was stopped, or another one took its place: no failure to tell of. */
      readonly cancelled?: true;
    };

export interface CastDevice {
  readonly id: string;
  readonly name: string;
}

export interface CastSource {
  readonly id: string;
  readonly name: string;
  readonly displayId?: string;
}

export interface CastSources {
  readonly screens: readonly CastSource[];
  readonly windows: readonly CastSource[];
}

export interface CastPanelData {
  readonly devices: readonly CastDevice[];
  readonly discoveryFailed: boolean;
  readonly state: CastState;
  readonly activeDeviceId: string | null;
  readonly connecting: boolean;
  readonly tabAvailable: boolean;
  /** `denied` when the system keeps the application from recording the screen. */
  readonly screenAccess: string;
  readonly sources?: CastSources;
}
