// What the History and the Downloads page share: which is shown, how a list is loaded, its days and its question.
import type { ComponentChildren } from 'preact';
import { useEffect, useId, useLayoutEffect, useRef, useState } from 'preact/hooks';
import { CLOCK } from '../../page/utilities/format-utils.ts';
import { Button } from '../core/controls/button.tsx';
import { createObservableStore, useObservableStore } from '../core/observable-store.ts';

const DAY_MS = 86_400_000;
const HISTORY_CLEARED = 'orvan-history-cleared';
const ROWS_AT_ONCE = 100;

const shown = createObservableStore({ route: '' });

export const browserLibrary = Object.freeze({
  activate: (route: string) => void shown.patch({ route }),
  onHistoryCleared: (listener: () => void) =>
    new BroadcastChannel(HISTORY_CLEARED).addEventListener('message', listener),
});

/** Tells the windows' pages, which keep closed tabs of their own. */
export const announceHistoryCleared = () => new BroadcastChannel(HISTORY_CLEARED).postMessage(null);

export const useIsActive = (route: string) => useObservableStore(shown).route === route;

/**
 * A list of the host's, loaded when the page is shown or comes back into view, when an input changes, and at
 * `reload`. Only the newest answer counts, and a failure is an empty list.
 */
export function useHostList<Entry>(
  route: string,
  load: () => Promise<readonly Entry[] | undefined>,
  inputs: readonly unknown[] = [],
) {
  const isActive = useIsActive(route);
  const [round, setRound] = useState(0);
  const [entries, setEntries] = useState<readonly Entry[]>();
  const reload = () => setRound((last) => last + 1);

  useEffect(() => {
    if (!isActive) return;
    const overtaken = new AbortController();
    const { signal } = overtaken;
    void load()
      .catch(() => undefined)
      .then((loaded) => signal.aborted || setEntries(loaded ?? []));
    document.addEventListener('visibilitychange', reload, { signal });
    window.addEventListener('focus', reload, { signal });
    return () => overtaken.abort();
  }, [isActive, round, ...inputs]);

  /** Makes a change in the host, then loads the list whatever came of it. */
  const change = (asked: Promise<unknown> | undefined) => void asked?.then(reload, reload);
  return { entries: entries ?? [], isLoading: entries === undefined, reload, change };
}

/**
 * The entries under their labels, in the order in which each label first occurs. Thousands of rows at once would stop the
 * page for seconds, so more are drawn as the person comes near the last.
 */
export function Groups<Entry>({
  query,
  entries,
  labelOf,
  children: row,
}: {
  /** What another one finds is drawn from its beginning. */
  readonly query: string;
  readonly entries: readonly Entry[];
  readonly labelOf: (entry: Entry) => string;
  readonly children: (entry: Entry) => ComponentChildren;
}) {
  const [last, setLast] = useState({ query, drawn: ROWS_AT_ONCE });
  const drawn = last.query === query ? last.drawn : ROWS_AT_ONCE;
  const end = useRef<HTMLDivElement>(null);
  const hasMore = drawn < entries.length;

  useEffect(() => {
    if (!hasMore || !end.current) return;
    const sight = new IntersectionObserver(
      (seen) => seen.at(-1)?.isIntersecting && setLast({ query, drawn: drawn + ROWS_AT_ONCE }),
      { rootMargin: '1000px' },
    );
    sight.observe(end.current);
    return () => sight.disconnect();
  }, [query, drawn, hasMore]);

  return (
    <>
      {firstRows(Map.groupBy(entries, labelOf), drawn).map(([label, group]) => (
        <section key={label} className="ui-card browser-library-group">
          <h2>{label}</h2>
          <ul>{group.map(row)}</ul>
        </section>
      ))}
      {hasMore && <div ref={end} />}
    </>
  );
}

function firstRows<Entry>(groups: Map<string, readonly Entry[]>, count: number) {
  let left = count;
  const shown: (readonly [string, readonly Entry[]])[] = [];
  for (const [label, group] of groups) {
    if (left <= 0) break;
    shown.push([label, group.slice(0, left)]);
    left -= group.length;
  }
  return shown;
}

/** A button that empties a list, after a question. */
export function ClearButton(props: {
  readonly label: string;
  readonly title: string;
  readonly detail: string;
  readonly confirmLabel: string;
  readonly onConfirmed: () => void;
}) {
  const dialog = useRef<HTMLDialogElement>(null);
  const detailId = useId();
  const [isAsking, setAsking] = useState(false);
  useLayoutEffect(() => (isAsking ? dialog.current?.showModal() : dialog.current?.close()), [isAsking]);

  function confirm(): void {
    setAsking(false);
    props.onConfirmed();
  }

  return (
    <>
      <Button onClick={() => setAsking(true)}>{props.label}</Button>
      <dialog
        ref={dialog}
        className="ui-card browser-library-question"
        role="alertdialog"
        aria-label={props.title}
        aria-describedby={detailId}
        onClose={() => setAsking(false)}
      >
        <h2>{props.title}</h2>
        <p id={detailId}>{props.detail}</p>
        <div className="ui-actions">
          <Button onClick={() => setAsking(false)}>Cancel</Button>
          <Button variant="danger" onClick={confirm}>
            {props.confirmLabel}
          </Button>
        </div>
      </dialog>
    </>
  );
}

const LONG_DATE = { weekday: 'long', month: 'long', day: 'numeric', year: 'numeric' } as const;
let formats: Record<'date' | 'time', Intl.DateTimeFormat> | undefined;

/** Made once, and not before a page needs them: they are slow to make. */
function format(kind: 'date' | 'time', time: Date): string {
  formats ??= {
    date: new Intl.DateTimeFormat(undefined, LONG_DATE),
    time: new Intl.DateTimeFormat(undefined, CLOCK),
  };
  return Number.isNaN(time.getTime()) ? '' : formats[kind].format(time);
}

export const formatTimeOfDay = (time: string) => format('time', new Date(time));

export function historyDayLabel(time: string): string {
  const midnight = (day: Date) => day.setHours(0, 0, 0, 0);
  const date = format('date', new Date(time));
  const name = ['Today', 'Yesterday'][Math.round((midnight(new Date()) - midnight(new Date(time))) / DAY_MS)];
  return name ? `${name} — ${date}` : date || 'Earlier';
}
