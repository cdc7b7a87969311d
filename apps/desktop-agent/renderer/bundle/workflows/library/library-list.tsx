import { useEffect, useRef, useState } from 'preact/hooks';
import { pluralize } from '#shared/text/pluralize.ts';
import type { LibraryWorkflow } from '#shared/workflows/contract.ts';
import { brandText } from '../../core/brand-text.ts';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { Segments } from '../../core/controls/segments.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { useOpeningField } from '../../core/opening-field.ts';
import { WorkflowLibraryRow } from './library-row.tsx';
import { activeLibraryPolicy, type LibraryRow, libraryRows } from './library-rows.ts';
import type { LibraryStore } from './library-store.ts';

const FILTERS = {
  All: () => true,
  Yours: ({ isOwn }: LibraryRow) => isOwn,
  Templates: ({ isOwn }: LibraryRow) => !isOwn,
};
type Filter = keyof typeof FILTERS;
const JUST_SAVED_MS = 10 * 60_000;
const FILTER_CHOICES = (Object.keys(FILTERS) as Filter[]).map((name) => [name, name] as const);

interface ListProps {
  readonly store: LibraryStore;
  readonly onOpenPublishing: () => unknown;
}

/** Every automation that the user can run, with search, filter and a mode for removing several. */
export function WorkflowLibraryList({ store, onOpenPublishing }: ListProps) {
  const { status, workflows, presentation, deletedIds, submittingIds, selectedIds, notice } =
    useObservableStore(store.state);
  const field = useOpeningField();
  const [search, setSearch] = useState('');
  const [filter, setFilter] = useState<Filter>('All');
  const isSelecting = selectedIds !== null;
  useEscape(isSelecting, () => store.setSelecting(false));
  const added = useAdded(status === 'ready' ? workflows : null);
  useEffect(() => {
    // An old search would hide what was just saved.
    if (!added) return;
    setSearch('');
    setFilter('All');
  }, [added]);

  const policy = activeLibraryPolicy(presentation);
  const kept = workflows.filter(({ id }) => !deletedIds.includes(id));
  const rows = libraryRows(kept, policy);
  const query = search.trim().toLocaleLowerCase();
  const shown = rows.filter(
    (row) => row.searchText.includes(query) && (isSelecting ? row.isOwn : FILTERS[filter](row)),
  );
  const selected = kept.filter(({ id }) => selectedIds?.includes(id));

  if (rows.length === 0) {
    const texts = {
      loading: 'Loading saved automations...',
      error: 'Could not load automations.',
      ready: 'No automations saved yet.',
    };
    return <p className="workflow-library-empty">{texts[status]}</p>;
  }

  const list = (members: readonly LibraryRow[]) => (
    <ul className="ui-card workflow-rows">
      {members.map((row) => (
        <WorkflowLibraryRow
          key={row.workflow.id}
          row={row}
          store={store}
          isAdded={row.workflow.id === added}
          isSelected={selectedIds?.includes(row.workflow.id)}
          isSubmitting={submittingIds.includes(row.workflow.id)}
          onOpenPublishing={onOpenPublishing}
        />
      ))}
    </ul>
  );
  const own = shown.filter(({ isOwn }) => isOwn);
  const templates = Map.groupBy(
    shown.filter(({ isOwn }) => !isOwn),
    ({ category }) => category,
  );
  const count =
    shown.length === rows.length ? pluralize(rows.length, 'automation') : `${shown.length} of ${rows.length}`;
  const choice = selected.length > 0 ? `${selected.length} selected` : 'Choose automations to remove';

  return (
    <section id="workflows-list" className="workflow-library" aria-label="Automation library">
      <header className="workflow-toolbar">
        <div>
          <h2>{isSelecting ? 'Select automations' : 'Run an automation'}</h2>
          <p>{isSelecting ? choice : count}</p>
        </div>
        {!isSelecting && (
          <>
            <input
              ref={field}
              type="search"
              className="ui-field"
              aria-label="Search automations"
              placeholder="Search automations"
              value={search}
              onInput={(event) => setSearch(event.currentTarget.value)}
            />
            <Segments
              label="Filter automations"
              choices={FILTER_CHOICES}
              value={filter}
              onChoose={setFilter}
            />
          </>
        )}
        {(isSelecting || rows.some(({ isOwn }) => isOwn)) && (
          <Button key="select" size="compact" onClick={() => store.setSelecting(!isSelecting)}>
            {isSelecting ? 'Cancel' : 'Select'}
          </Button>
        )}
        {selected.length > 0 && (
          <Button variant="danger" size="compact" onClick={() => store.deleteMany(selected)}>
            Delete {selected.length}
          </Button>
        )}
      </header>
      {!policy && (
        <p className="workflow-notice">
          Automation labels are unavailable.{' '}
          <Button size="compact" onClick={store.refresh}>
            Refresh
          </Button>
        </p>
      )}
      <p role="status" className={classNames('workflow-notice', notice?.isError && 'is-error')}>
        {notice?.text}
      </p>
      {own.length > 0 && <OwnershipHeading title="Your automations" line="Run a saved task again" />}
      {own.length > 0 && list(own)}
      {templates.size > 0 && (
        <OwnershipHeading
          title="Templates"
          line={brandText('Ready-made tasks from {{BRAND_NAME}} and the community')}
        />
      )}
      {[...templates].map(([category, members]) => (
        <div key={category} className="workflow-category">
          {category && <h4>{category}</h4>}
          {list(members)}
        </div>
      ))}
      {shown.length === 0 && <p className="workflow-library-empty">No automations match this search.</p>}
    </section>
  );
}

function OwnershipHeading({ title, line }: { readonly title: string; readonly line: string }) {
  return (
    <header className="workflow-ownership">
      <h3>{title}</h3>
      <p>{line}</p>
    </header>
  );
}

/** Hears the key last: a dialog or a menu that takes it keeps it to itself. */
function useEscape(isActive: boolean, onEscape: () => void): void {
  useEffect(() => {
    if (!isActive) return;
    const hear = (event: KeyboardEvent) => event.key === 'Escape' && !event.defaultPrevented && onEscape();
    window.addEventListener('keydown', hear);
    return () => window.removeEventListener('keydown', hear);
  }, [isActive]);
}

/** The automation that the user has saved last, unless they have seen it in the list since. */
function useAdded(workflows: readonly LibraryWorkflow[] | null): string | undefined {
  const [added, setAdded] = useState<string>();
  // A page that opens is mostly wanted for what was saved just before.
  const seenUntil = useRef(Date.now() - JUST_SAVED_MS);
  useEffect(() => {
    // While nobody looks, the test of a recording still moves it up. The list is read again when it is shown.
    if (!workflows || document.hidden) return;
    const savedAt = ({ createdAt = '' }: LibraryWorkflow) => Date.parse(createdAt) || 0;
    const own = workflows.filter(({ source }) => source === 'user');
    const [last] = own.sort((one, other) => savedAt(other) - savedAt(one));
    if (!last || savedAt(last) <= seenUntil.current) return;
    seenUntil.current = savedAt(last);
    setAdded(last.id);
  }, [workflows]);
  return added;
}
