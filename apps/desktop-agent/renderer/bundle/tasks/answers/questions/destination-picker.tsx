import { useLayoutEffect, useRef, useState } from 'preact/hooks';
import { ownerKey, type ProgressOwner } from '../progress/use-execution-progress.ts';
import './destination-picker.css';

const MOST_WITHOUT_SEARCH = 8;

export interface InputChoices {
  /** The input that is asked for. */
  readonly field: string;
  readonly choices: readonly {
    readonly value: string;
    readonly label: string;
    readonly description?: string;
  }[];
}

export interface DestinationPickerProps {
  readonly input: InputChoices;
  readonly owner: ProgressOwner;
  /** False when the task could not go on with the choice. */
  readonly onChoose?: (choice: ProgressOwner & { readonly field: string; readonly value: string }) => unknown;
}

/** Lets the user say where in a connected app something is to go: which blog, project or channel. */
export function DestinationPicker(props: DestinationPickerProps) {
  return <Picker key={`${ownerKey(props.owner)}\0${props.input.field}`} {...props} />;
}

function Picker({ input: { field, choices }, owner, onChoose }: DestinationPickerProps) {
  const [query, setQuery] = useState('');
  const [state, setState] = useState<'idle' | 'busy' | 'failed'>('idle');
  const [hasMore, setHasMore] = useState(false);
  const list = useRef<HTMLDivElement>(null);
  const isBusy = state === 'busy';
  const wanted = query.trim().toLocaleLowerCase();
  const shown = choices.filter(({ label, description = '' }) =>
    `${label} ${description}`.toLocaleLowerCase().includes(wanted),
  );

  function measure(): void {
    const { scrollHeight = 0, scrollTop = 0, clientHeight = 0 } = list.current ?? {};
    setHasMore(scrollHeight - scrollTop - clientHeight > 1);
  }

  useLayoutEffect(() => {
    if (!list.current) return undefined;
    list.current.scrollTop = 0;
    const observer = new ResizeObserver(measure);
    observer.observe(list.current);
    return () => observer.disconnect();
  }, [query, choices]);

  async function choose(value: string): Promise<void> {
    setState('busy');
    try {
      const isTaken = onChoose && (await onChoose({ ...owner, field, value })) !== false;
      setState(isTaken ? 'idle' : 'failed');
    } catch {
      setState('failed');
    }
  }

  return (
    <fieldset
      className="provider-input-choices"
      aria-label="Choose a connected destination"
      aria-busy={isBusy}
      disabled={isBusy}
    >
      {choices.length > MOST_WITHOUT_SEARCH && (
        <input
          type="search"
          className="ui-field"
          aria-label="Search destinations"
          placeholder="Search destinations…"
          value={query}
          onInput={(event) => setQuery(event.currentTarget.value)}
        />
      )}
      <div ref={list} className="provider-input-list" onScroll={measure}>
        {shown.map(({ value, label, description }) => (
          <button
            key={value}
            type="button"
            className="ui-button ui-button--secondary"
            onClick={() => choose(value)}
          >
            <strong>{label}</strong>
            {description && <small>{description}</small>}
          </button>
        ))}
      </div>
      {hasMore && <small className="provider-input-scroll-hint">Scroll for more destinations ↓</small>}
      {shown.length === 0 && <small role="status">No matching destinations.</small>}
      {state === 'failed' && <p role="alert">Couldn’t continue with this selection. Try again.</p>}
    </fieldset>
  );
}
