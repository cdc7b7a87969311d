import { joinTables } from '#shared/areas.ts';
import type { HOST_AREAS, HostAreaName } from '../../areas.ts';
import { normalizeThemeMode } from '../theme.ts';
import type { UiPreferenceStore } from './ui-preference-store.ts';

/** The small choices of the person's that an area keeps: what its `area.ts` exports as `preferences`. */
export interface AreaPreferences {
  /** The only choices that pages may read or write. */
  readonly texts?: Readonly<Record<string, TextPreference>>;
  /** Switches of the host's own features, with what they are until somebody decides. Pages reach them through those features. */
  readonly switches?: Readonly<Record<string, boolean>>;
  /** Gives a profile's choices what they lack, whenever they are opened. */
  readonly initialize?: (store: UiPreferenceStore, fileExisted: boolean) => void;
}

interface TextPreference {
  /** What is stored for a page's text, given what is stored now; undefined refuses it. Any text when left out. */
  readonly accept?: (text: string, stored: string | null) => string | undefined;
  /** Every open window is told of a new value. */
  readonly announced?: true;
}

const GROUND_PREFERENCES = {
  texts: { themeMode: { accept: normalizeThemeMode } },
  switches: {
    diagnosticsEnabled: false,
    /** Without a decision it is on exactly when there are secrets already. */
    secureStorageEnabled: false,
  },
} satisfies AreaPreferences;

export type SwitchPreference =
  keyof typeof GROUND_PREFERENCES.switches | SwitchesOf<(typeof HOST_AREAS)[HostAreaName]>;

type SwitchesOf<Area> = Area extends { preferences: { switches: infer Switches } } ? keyof Switches : never;

/** The choices of all areas together. */
export interface PreferenceKeys extends Required<AreaPreferences> {
  readonly switches: Readonly<Record<SwitchPreference, boolean>>;
}

export function collectPreferenceKeys(areas: typeof HOST_AREAS): PreferenceKeys {
  const all: AreaPreferences[] = [
    GROUND_PREFERENCES,
    ...Object.values(areas).map((area) => ('preferences' in area ? area.preferences : {})),
  ];
  return {
    texts: joinTables(all.map(({ texts }) => texts)),
    switches: joinTables(all.map(({ switches }) => switches)) as PreferenceKeys['switches'],
    initialize(store, fileExisted) {
      for (const { initialize } of all) initialize?.(store, fileExisted);
    },
  };
}

/** Accepts the texts that match. */
export function matching(pattern: RegExp): (text: string) => string | undefined {
  return (text) => (pattern.test(text) ? text : undefined);
}
