// What the cast panel knows and does: receivers, what can be cast, and which of it the person has chosen.
import type { CastChoice, CastDevice, CastKind, CastPanelData } from '#shared/casting/contract.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { HostBridge } from '../../contracts/globals/host.ts';
import { createObservableStore } from '../core/observable-store.ts';

const REFRESH_EVERY_MS = 5_000;

export const SOURCE_TITLES: Readonly<Record<CastKind, string>> = {
  tab: 'Cast tab',
  screen: 'Cast screen',
  window: 'Cast window',
};

export interface CastChoicesState {
  /**
   * Undefined until the first answer since the panel was opened, which is how the panel tells "not
   * known yet" from "nothing found".
   */
  readonly options: CastPanelData | undefined;
  readonly loading: boolean;
  readonly error: string;
  readonly source: CastChoice;
  /** Among the sources: all of them, or those of one kind. */
  readonly choosing: 'sources' | 'screen' | 'window' | null;
  readonly fetchingSources: boolean;
  /** The receiver that this panel has just asked for. */
  readonly connectingTo: string | null;
}

export type CastHost = Partial<
  Pick<HostBridge, 'getCastOptions' | 'startDeviceCast' | 'stopCast' | 'openCastScreenSettings'>
>;
export type CastChoices = ReturnType<typeof createCastChoices>;

/**
 * Calls to the host overlap, so refreshes and presses each have an epoch by which an overtaken
 * call knows not to overwrite newer state. The panel reads snapshots and calls the returned
 * methods; open and close bracket the polling.
 */
export function createCastChoices(host: CastHost) {
  const store = createObservableStore<CastChoicesState>({
    options: undefined,
    loading: true,
    error: '',
    source: { kind: 'tab' },
    choosing: null,
    fetchingSources: false,
    connectingTo: null,
  });
  const refreshes = createEpoch();
  const actions = createEpoch();
  let timer: ReturnType<typeof setInterval> | undefined;

  // A quiet refresh neither shows loading nor clears an error, so polling doesn't wipe a message
  // before it is read. When the host gives no answer, the earlier options stay.
  async function refresh({ quiet = false, withSources = false } = {}): Promise<void> {
    const isLatest = refreshes.begin();
    // A chosen screen or window has to be looked up again each time, as isSourceAvailable checks
    // that it is still listed.
    const includeSources = withSources || store.snapshot().source.kind !== 'tab';
    if (!quiet) store.patch({ loading: true });
    try {
      const answer = await host.getCastOptions?.({ includeSources });
      if (!answer) return;
      const { options } = store.snapshot();
      // An answer without sources keeps the ones already held.
      const { sources = options?.sources, screenAccess } = answer;
      // A newer refresh may have asked for no sources.
      const kept = sources && { sources };
      if (isLatest()) store.patch({ options: { ...answer, ...kept }, ...(!quiet && { error: '' }) });
      else if (answer.sources && options) store.patch({ options: { ...options, ...kept, screenAccess } });
    } catch {
      if (isLatest()) store.patch({ error: 'Couldn’t find devices. Check your connection and try again.' });
    } finally {
      // Whichever refresh is latest ends the loading, even a quiet one that overtook a loud one.
      if (isLatest()) store.patch({ loading: false });
    }
  }

  // Drops the old receivers but keeps the chosen source. Must be paired with close, because only
  // one timer is remembered; the cast button's toggle sees to that.
  function open(): void {
    store.patch({ options: undefined, error: '', choosing: null });
    void refresh();
    timer = setInterval(() => refresh({ quiet: true }), REFRESH_EVERY_MS);
  }

  function close(): void {
    clearInterval(timer);
    // New epochs make calls still under way outdated, so a late failure can't show up as an error
    // in a panel opened afterwards.
    refreshes.begin();
    actions.begin();
    store.patch({ connectingTo: null, fetchingSources: false });
  }

  /** Casts the chosen source to the receiver, or stops the cast that runs there. */
  async function press(device: CastDevice): Promise<void> {
    const state = store.snapshot();
    const isLatest = actions.begin();
    // Decided from the snapshot taken before the patch below, which changes connectingTo. Pressing
    // a receiver that is still connecting therefore cancels it.
    const isStop = device.id === castingTo(state) || device.id === connectingTo(state);
    store.patch({ error: '', connectingTo: isStop ? null : device.id });
    try {
      const start = isStop ? undefined : host.startDeviceCast?.({ ...state.source, deviceId: device.id });
      if (isStop) await host.stopCast?.();
      const answer = await start;
      // Press a receiver twice and the second press is a stop; the answer to the first start then
      // arrives outdated and is ignored.
      if (!isLatest()) return;
      // A cancelled start is no error and leaves no message.
      if (answer?.ok === false && !answer.cancelled)
        store.patch({ error: answer.error || 'Couldn’t start casting. Try again.' });
      void refresh({ quiet: true });
    } catch {
      if (isLatest()) store.patch({ error: 'Couldn’t connect to this device. Try again.' });
    } finally {
      if (isLatest()) store.patch({ connectingTo: null });
    }
  }

  async function openSources(): Promise<void> {
    store.patch({ choosing: 'sources', fetchingSources: true });
    // Quiet, so the receivers don't show as loading. If a poll overtakes this call, refresh still
    // merges the sources it brings.
    await refresh({ quiet: true, withSources: true });
    store.patch({ fetchingSources: false });
  }

  function chooseKind(kind: CastKind): void {
    // With one screen, that screen is chosen straight away; with two, the list opens for the
    // person to pick from. A tab needs no sourceId.
    const [only, ...others] = kind === 'tab' ? [] : sourcesOf(store.snapshot(), kind);
    if (kind === 'tab') choose({ kind });
    else if (only && others.length === 0) choose({ kind, sourceId: only.id });
    else store.patch({ choosing: kind });
  }

  function choose(source: CastChoice): void {
    store.patch({ source, choosing: null });
  }

  return Object.freeze({
    subscribe: store.subscribe,
    snapshot: store.snapshot,
    open,
    close,
    refresh,
    press,
    openSources,
    closeSources: () => void store.patch({ choosing: null }),
    backToSources: () => void store.patch({ choosing: 'sources' }),
    chooseKind,
    choose,
    openSettings: () => void host.openCastScreenSettings?.().catch(() => {}),
  });
}

export function sourcesOf({ options }: CastChoicesState, kind: 'screen' | 'window') {
  return (kind === 'screen' ? options?.sources?.screens : options?.sources?.windows) ?? [];
}

export function castingTo({ options }: CastChoicesState): string | null {
  return options?.state.casting ? options.activeDeviceId : null;
}

export function connectingTo(state: CastChoicesState): string | null {
  // What this panel has just asked for comes before what the host last reported, since the report
  // may be up to one poll old.
  return state.connectingTo ?? (state.options?.connecting ? castingTo(state) : null);
}

/** The receivers to choose from. The one that plays heads the list when it is no longer found. */
export function devicesOf(state: CastChoicesState): readonly CastDevice[] {
  const { devices = [], state: cast } = state.options ?? {};
  const active = castingTo(state);
  // A receiver that plays needs a row even when discovery has lost it, because pressing its row is
  // how the cast is stopped.
  if (!active || devices.some(({ id }) => id === active)) return devices;
  return [{ id: active, name: cast?.device ?? '' }, ...devices];
}

export function isSourceAvailable(state: CastChoicesState): boolean {
  const { options, source } = state;
  if (!options) return false;
  // Without options nothing counts as available. A tab depends on the host's word alone, while a
  // screen or window must also be permitted and still listed: once window "w1" is gone from the
  // sources, a choice of "w1" is no longer available.
  if (source.kind === 'tab') return options.tabAvailable;
  return (
    options.screenAccess !== 'denied' &&
    sourcesOf(state, source.kind).some(({ id }) => id === source.sourceId)
  );
}
