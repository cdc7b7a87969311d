import { joinTables } from '#shared/areas.ts';
import type { HOST_AREAS, HostAreaName } from '../../areas.ts';
import type { UiPreferenceStore } from './ui-preference-store.ts';

/**
 * The switches that an area keeps for the person: what its `area.ts` exports as `preferences`. Choices that pages read and
 * write themselves are rows of `UI_PREFERENCES`.
 */
export interface AreaPreferences {
  /** Switches of the host's own features, with what they are until somebody decides. Pages reach them through those features. */
  readonly switches?: Readonly<Record<string, boolean>>;
  /** Gives a profile's choices what they lack, whenever they are opened. */
  readonly initialize?: (store: UiPreferenceStore, fileExisted: boolean) => void;
}

const GROUND_PREFERENCES = {
  switches: {
    diagnosticsEnabled: false,
    /** Without a decision it is on exactly when there are secrets already. */
    secureStorageEnabled: false,
  },
} satisfies AreaPreferences;

export type SwitchPreference =
  keyof typeof GROUND_PREFERENCES.switches | SwitchesOf<(typeof HOST_AREAS)[HostAreaName]>;

type SwitchesOf<Area> = Area extends { preferences: { switches: infer Switches } } ? keyof Switches : never;

/** The switches of all areas together. */
export interface PreferenceKeys extends Required<AreaPreferences> {
  readonly switches: Readonly<Record<SwitchPreference, boolean>>;
}

export function collectPreferenceKeys(areas: typeof HOST_AREAS): PreferenceKeys {
  const all: AreaPreferences[] = [
    GROUND_PREFERENCES,
    ...Object.values(areas).map((area) => ('preferences' in area ? area.preferences : {})),
  ];
  return {
    switches: joinTables(all.map(({ switches }) => switches)) as PreferenceKeys['switches'],
    initialize(store, fileExisted) {
      for (const { initialize } of all) initialize?.(store, fileExisted);
    },
  };
}
