// What the person wants to bring over, while the browsers are still being looked for.
import { useEffect, useMemo, useRef, useState } from 'preact/hooks';
import { errorMessage } from '#shared/coded-error.ts';
import type { SelectableBrowser } from './browser-profile-select.tsx';
import {
  type ImportReadiness,
  type ImportSource,
  type loadBrowserSetupSources,
  loadReadiness,
  UNAVAILABLE,
} from './import-sources.ts';
import { bookmarkImportJob, browserDiscoveryJob, type SetupJob } from './setup-jobs.ts';

export type LoadImportSources = () => ReturnType<typeof loadBrowserSetupSources>;

interface Found {
  readonly isLoading: boolean;
  readonly sources: readonly ImportSource[];
  readonly message: string;
  /** By source, as far as it has arrived. */
  readonly readiness: ReadonlyMap<string, ImportReadiness>;
}

export interface KnownSource {
  readonly source: ImportSource;
  readonly ready: ImportReadiness;
  readonly profileId: string;
}

const NOTHING: Found = { isLoading: true, sources: [], message: '', readiness: new Map() };

function useImportSources(load: LoadImportSources) {
  const [found, setFound] = useState(NOTHING);
  /** The answers that are on their way. The jobs go on with these when the dialog is gone. */
  const underWay = useRef({
    sources: Promise.resolve<readonly ImportSource[]>([]),
    readiness: new Map<string, Promise<ImportReadiness>>(),
  });

  useEffect(() => {
    let isWanted = true;
    const answer = Promise.resolve().then(load);
    const readiness = new Map<string, Promise<ImportReadiness>>();
    underWay.current = { sources: answer.then(({ sources }) => sources), readiness };
    underWay.current.sources.catch(() => {});
    setFound(NOTHING);

    function take({ sources, message = '' }: Awaited<typeof answer>): void {
      if (!isWanted) return;
      setFound({ isLoading: false, sources, message, readiness: new Map() });
      for (const source of sources) {
        const loading = loadReadiness(source);
        readiness.set(source.id, loading);
        void loading.then((ready) => {
          if (isWanted)
            setFound((now) => ({ ...now, readiness: new Map(now.readiness).set(source.id, ready) }));
        });
      }
    }
    answer.then(take, (error) => take({ sources: [], message: errorMessage(error) || UNAVAILABLE }));
    return () => {
      isWanted = false;
    };
  }, [load]);

  return { found, underWay: underWay.current };
}

export type ImportChoice = ReturnType<typeof useImportChoice>;

export function useImportChoice(load: LoadImportSources) {
  const { found, underWay } = useImportSources(load);
  const [isSwitchedOn, setSwitchedOn] = useState(true);
  /** Null until the person changes it. */
  const [selection, select] = useState<readonly string[] | null>(null);
  const [profiles, setProfiles] = useState<Readonly<Record<string, string>>>({});

  const known = useMemo(
    () =>
      found.sources.flatMap((source): KnownSource[] => {
        const ready = found.readiness.get(source.id);
        if (!ready) return [];
        const isListed = ready.profiles.some(({ id }) => id === profiles[source.id]);
        return [{ source, ready, profileId: (isListed && profiles[source.id]) || ready.selectedProfileId }];
      }),
    [found, profiles],
  );
  const importable = known.filter(({ ready }) => ready.canImport);
  const isLooking = found.isLoading || known.length < found.sources.length;
  const selected = importable.filter(({ source, ready }) =>
    selection ? selection.includes(source.id) : !ready.completed,
  );
  const isOn = isSwitchedOn && selected.length > 0;
  const mayFindMore = isSwitchedOn && selection === null && isLooking;

  return {
    importable,
    selected,
    isOn,
    isSwitchedOn,
    isLooking,
    isPlanned: isOn || mayFindMore,
    areAllImported: !isLooking && importable.length === 0 && known.some(({ ready }) => ready.completed),
    /** Why there is nothing to import. */
    message: found.message || known.map(({ ready }) => ready.message).find(Boolean) || '',
    options: importable.map(({ source, ready }) => ({
      id: source.id,
      label: source.label,
      ...statusOf(ready),
    })),
    setSwitchedOn,
    select,
    chooseProfile: (sourceId: string, profileId: string) =>
      setProfiles((now) => ({ ...now, [sourceId]: profileId })),

    jobs(): SetupJob[] {
      const imports = (isOn ? selected : []).map(({ source, ready, profileId }) =>
        bookmarkImportJob({
          source,
          selectedProfileId: profileId,
          readiness: Promise.resolve(ready),
          includeOpenTabs: true,
          includePasswords: source.passwordAutoImportAvailable === true,
        }),
      );
      if (!mayFindMore) return imports;
      const excludedIds = selected.map(({ source }) => source.id);
      return [...imports, browserDiscoveryJob({ ...underWay, excludedIds })];
    },
  };
}

function statusOf({
  accessRequired,
  completed,
  profiles,
}: ImportReadiness): Pick<SelectableBrowser, 'status' | 'tone'> {
  if (accessRequired) return { status: 'Needs access', tone: 'attention' };
  if (completed) return { status: 'Imported' };
  return profiles.length > 1 ? { status: `${profiles.length} profiles` } : {};
}
