// One cast at a time: what is cast, to which receiver, and every way in which it ends.
import type {
  CastChoice,
  CastDevice,
  CastKind,
  CastSources,
  CastStart,
  CastState,
} from '#shared/casting/contract.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { DesktopSource, DisplayCapture, Off, PageView, ShellWindow } from '#shell/types/index.ts';
import type { CastRecording, OpenRecording } from './recorder.ts';

export const IDLE_STATE: CastState = Object.freeze({ casting: false });
const CANCELLED: CastStart = Object.freeze({ ok: false, cancelled: true, error: 'The cast was stopped.' });

const GONE = 'That screen or window is no longer available.';
const CLOSED_BEFORE = 'The tab or window you chose was closed before casting started.';

export interface CastOutput {
  stop(): void;
  onEnded(listener: (reason: string) => void): void;
}

export interface CastTarget {
  readonly device: CastDevice;
  readonly recording: CastRecording;
  readonly signal: AbortSignal;
}

export interface ControllerParts {
  readonly displayCapture: Pick<DisplayCapture, 'sources'>;
  /** The tab in front. */
  readonly resolveTab: () => { readonly view: PageView; readonly title: string } | undefined;
  readonly getWindow: () => ShellWindow | undefined;
  readonly openRecording: OpenRecording;
  /** Its errors are fit to show. */
  readonly connectDevice: (target: CastTarget) => Promise<CastOutput>;
  /** A running cast has ended, and neither the person nor its source wanted it. */
  readonly onEnded: (reason: string) => void;
}

interface ActiveCast {
  readonly kind: CastKind;
  readonly label: string;
  readonly device: CastDevice;
  readonly ending: AbortController;
  readonly recording: CastRecording;
  output?: CastOutput;
}

interface Selection {
  readonly source: PageView | DesktopSource;
  readonly label: string;
}

export function createCastController(parts: ControllerParts) {
  const { displayCapture } = parts;
  const starts = createEpoch();
  const listeners = new Set<(state: CastState) => void>();
  let active: ActiveCast | undefined;

  function getState(): CastState {
    if (!active) return IDLE_STATE;
    const { kind, label, device, output } = active;
    return { casting: true, kind, label, ...(!output && { connecting: true }), device: device.name };
  }

  function emit(): void {
    const state = getState();
    for (const listener of [...listeners]) {
      try {
        listener(state);
      } catch {
        // The others still want to know.
      }
    }
  }

  async function listSources(): Promise<CastSources> {
    const list = async (kind: 'screen' | 'window') => {
      const sources = await displayCapture.sources({ kinds: [kind] }).catch(() => []);
      return sources.map(({ id, name, displayId }) => ({ id, name, ...(displayId && { displayId }) }));
    };
    const [screens, windows] = await Promise.all([list('screen'), list('window')]);
    return { screens, windows };
  }

  async function resolveSelection({ kind, sourceId }: CastChoice): Promise<Selection | string> {
    if (kind === 'tab') {
      const tab = parts.resolveTab();
      return tab ? { source: tab.view, label: tab.title.trim() || 'This tab' } : 'There is no tab to cast.';
    }
    if (kind !== 'screen' && kind !== 'window') return 'That cast source is not supported.';
    const sources = await displayCapture.sources({ kinds: [kind] }).catch(() => undefined);
    if (!sources) return 'Screen capture is unavailable. Check the screen recording permission.';
    const source = sources.find(({ id }) => id === sourceId);
    return source ? { source, label: source.name.trim() || 'Shared screen' } : GONE;
  }

  async function start({
    device,
    ...choice
  }: CastChoice & { readonly device: CastDevice }): Promise<CastStart> {
    const isCurrent = starts.begin();
    const selection = await resolveSelection(choice);
    if (typeof selection === 'string') return { ok: false, error: selection };
    if (!isCurrent()) return CANCELLED;
    const window = parts.getWindow();
    // Two casts never run together.
    if (active) end(active);
    if (!window) return { ok: false, error: 'The cast window could not be opened.' };

    let recording: CastRecording;
    try {
      recording = await parts.openRecording(selection.source, window);
    } catch {
      if (!isCurrent()) return CANCELLED;
      const isGone = 'state' in selection.source ? selection.source.state.closed : true;
      return { ok: false, error: isGone ? CLOSED_BEFORE : 'The cast window could not be opened.' };
    }
    if (!isCurrent()) {
      recording.close();
      return CANCELLED;
    }
    if (recording.isClosed) return { ok: false, error: CLOSED_BEFORE };
    return connect({
      kind: choice.kind,
      label: selection.label,
      device,
      ending: new AbortController(),
      recording,
    });
  }

  async function connect(cast: ActiveCast): Promise<CastStart> {
    const { recording, device, ending } = cast;
    const { signal } = ending;
    let problem: string | undefined;
    recording.onClosed((reason) => {
      if (active !== cast) return;
      problem = reason ?? (cast.output ? undefined : CLOSED_BEFORE);
      const wasPlaying = cast.output !== undefined;
      end(cast);
      if (problem && wasPlaying) parts.onEnded(problem);
    });
    active = cast;
    // The way back to it, and the button that stops it, are there while it still connects.
    emit();
    const stopped = (): CastStart => (problem ? { ok: false, error: problem } : CANCELLED);
    try {
      const output = await parts.connectDevice({ device, recording, signal });
      if (active !== cast) {
        output.stop();
        return stopped();
      }
      cast.output = output;
      output.onEnded((reason) => {
        if (active !== cast) return;
        stop();
        parts.onEnded(reason);
      });
    } catch (error) {
      if (active !== cast) return stopped();
      end(cast);
      return { ok: false, error: (error as Error).message || 'The device could not play the cast.' };
    }
    emit();
    return { ok: true, state: getState() };
  }

  function end(cast: ActiveCast): void {
    active = undefined;
    cast.ending.abort();
    cast.output?.stop();
    cast.recording.close();
    emit();
  }

  /** Ends the cast, and gives up what is only being started. */
  function stop(): void {
    starts.begin();
    if (active) end(active);
  }

  return Object.freeze({
    getState,
    listSources,
    start,
    stop,
    subscribe(listener: (state: CastState) => void): Off {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  });
}
