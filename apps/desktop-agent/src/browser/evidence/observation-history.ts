import { parseSnapshotLine } from '../session/snapshot-text.ts';
import { type FieldState, toldFieldState } from '../targets/field-state.ts';

/** Slices of the pages that a task has read, so that it can still tell of them. They prove no change. */
export interface ObservationHistory {
  record(seen: SeenPage): void;
  /** The oldest first. */
  read(): HistoryEntry[];
}

export interface SeenPage {
  readonly observationId: number;
  readonly url: string;
  readonly snapshot: string;
  /** The reference around which the slice is cut. */
  readonly target?: string;
  readonly fieldState?: FieldState;
  readonly inspectionTool?: string;
  readonly inspectionResult?: string;
}

interface Moment {
  readonly observationId: number;
  readonly capturedAt: string;
  readonly snapshot: string;
}

interface Inspection extends Moment {
  readonly source: 'host_browser_inspection';
  readonly truncated: boolean;
  readonly tool: string;
  readonly result: string;
  readonly resultTruncated: boolean;
  readonly fieldState: FieldState;
}

/** What the fields held at one moment, with only their own lines as its snapshot. */
interface FieldObservation extends Moment {
  readonly fieldState: FieldState;
}

export interface HistoryEntry extends Moment {
  readonly url: string;
  readonly source: 'host_browser_snapshot';
  readonly truncated: boolean;
  readonly inspections?: Inspection[];
  readonly fieldObservations?: FieldObservation[];
  fieldObservationsTruncated?: true;
}

type Entry = HistoryEntry & Required<Pick<HistoryEntry, 'inspections' | 'fieldObservations'>>;

// The most slices that are kept. All of the history travels with every decision. The sizes are in characters.
const MOST_ENTRIES = 4;
const MOST_INSPECTIONS = 4;
const LONGEST_SLICE = 6000;
const ALL_SLICES = 16_000;
const ALL_INSPECTIONS = 24_000;
const ALL_FIELD_OBSERVATIONS = 16_000;

export function createBrowserObservationHistory(): ObservationHistory {
  const entries: Entry[] = [];

  function record(seen: SeenPage): void {
    const { observationId, url, snapshot, target, inspectionTool: tool, inspectionResult = '' } = seen;
    if (!snapshot) return;
    const fieldState = structuredClone(toldFieldState(seen.fieldState ?? []));
    const moment = { observationId, capturedAt: new Date().toISOString() };
    const slice = sliceOf(snapshot, target);
    const sliced = { ...moment, snapshot: slice, truncated: slice !== snapshot };
    // Looking at one page again and again must not push the page before it out.
    const earlier = entries.at(-1)?.url === url ? entries.pop() : undefined;
    const entry: Entry = {
      inspections: [],
      fieldObservations: [],
      ...earlier,
      ...sliced,
      url,
      source: 'host_browser_snapshot',
    };
    const { inspections, fieldObservations } = entry;

    if (tool) {
      const result = inspectionResult.slice(0, LONGEST_SLICE);
      const resultTruncated = result !== inspectionResult;
      inspections.push({
        ...sliced,
        source: 'host_browser_inspection',
        tool,
        result,
        resultTruncated,
        fieldState,
      });
    }
    while (inspections.length > MOST_INSPECTIONS || sizeOf(inspections) > ALL_INSPECTIONS)
      inspections.shift();

    const lines = fieldLines(snapshot, fieldState);
    const isKnown = (known: FieldObservation) =>
      known.snapshot === lines && JSON.stringify(known.fieldState) === JSON.stringify(fieldState);
    if (fieldState.length > 0 && !fieldObservations.some(isKnown)) {
      fieldObservations.push({ ...moment, snapshot: lines, fieldState });
    }
    entries.push(entry);
    dropOldest();
  }

  function dropOldest(): void {
    const slices = () => entries.reduce((sum, { snapshot }) => sum + snapshot.length, 0);
    while (entries.length > MOST_ENTRIES || slices() > ALL_SLICES) entries.shift();
    while (sizeOf(entries.flatMap(({ inspections }) => inspections)) > ALL_INSPECTIONS) {
      entries.find(({ inspections }) => inspections.length > 0)!.inspections.shift();
    }
    while (sizeOf(entries.flatMap(({ fieldObservations }) => fieldObservations)) > ALL_FIELD_OBSERVATIONS) {
      const oldest = entries.find(({ fieldObservations }) => fieldObservations.length > 0)!;
      oldest.fieldObservations.shift();
      oldest.fieldObservationsTruncated = true;
    }
  }

  const read = () =>
    structuredClone(entries).map(({ inspections, fieldObservations, ...entry }) => ({
      ...entry,
      ...(inspections.length > 0 && { inspections }),
      ...(fieldObservations.length > 0 && { fieldObservations }),
    }));

  return Object.freeze({ record, read });
}

function sliceOf(snapshot: string, target: string | undefined): string {
  const start = target ? snapshot.indexOf(`[ref=${target}]`) - 2500 : 0;
  if (start <= 0) return snapshot.slice(0, LONGEST_SLICE);
  return `${snapshot.slice(0, 600)}\n[Intervening browser content omitted.]\n${snapshot.slice(start, start + 5300)}`;
}

function fieldLines(snapshot: string, fieldState: FieldState): string {
  const targets = new Set<unknown>(fieldState.map(({ target }) => target));
  const lines = targets.size > 0 ? snapshot.split('\n') : [];
  return lines.filter((line) => targets.has(parseSnapshotLine(line)?.reference)).join('\n');
}

const sizeOf = (value: unknown) => JSON.stringify(value).length;
