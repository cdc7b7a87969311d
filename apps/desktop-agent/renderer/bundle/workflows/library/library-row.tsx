import { Ellipsis, List, Play } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { Button } from '../../core/controls/button.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { Popover } from '../../core/popover/popover.tsx';
import { savedAppIconUrls } from '../../home/contract.ts';
import { BrowserTabIcon } from '../../tabs/contract.ts';
import { workflowInspector } from '../inspector/inspector-dialog.tsx';
import type { LibraryRow } from './library-rows.ts';
import { type LibraryStore, wasTurnedDown } from './library-store.ts';

interface RowProps {
  readonly row: LibraryRow;
  readonly store: LibraryStore;
  /** It has just been saved, and comes into view. */
  readonly isAdded: boolean;
  /** Absent outside selection mode. */
  readonly isSelected: boolean | undefined;
  readonly isSubmitting: boolean;
  readonly onOpenPublishing: () => unknown;
}

/** One automation. A press anywhere beside its controls opens it, or selects it in selection mode. */
export function WorkflowLibraryRow(props: RowProps) {
  const { row, store, isAdded, isSelected, isSubmitting } = props;
  const own = useRef<HTMLLIElement>(null);
  useEffect(() => {
    if (isAdded) own.current?.scrollIntoView({ block: 'nearest' });
  }, [isAdded]);
  const { workflow, displayName, description, appLabel } = row;
  const isSelecting = isSelected !== undefined;
  const icons = savedAppIconUrls({
    url: workflow.contextUrl || workflow.recording?.startUrl || '',
    domain: workflow.domain,
  });
  const toggle = () => store.toggleSelected(workflow.id);
  const open = () => workflowInspector().open({ ...workflow, description });

  return (
    <li ref={own} className={classNames('workflow-row', isSelected && 'is-selected')}>
      {isSelecting && (
        <input type="checkbox" aria-label={`Select ${displayName}`} checked={isSelected} onChange={toggle} />
      )}
      <span className="ui-icon-tile" title={appLabel || undefined}>
        {icons.iconUrl ? <BrowserTabIcon {...icons} /> : <List size={16} aria-hidden="true" />}
      </span>
      <div className="workflow-row-text">
        <button
          type="button"
          className="workflow-row-name"
          aria-label={isSelecting ? undefined : `Open details for ${displayName}`}
          tabIndex={isSelecting ? -1 : 0}
          onClick={isSelecting ? toggle : open}
        >
          {displayName}
        </button>
        <p>{description}</p>
        <small>
          <span className={row.needsApproval ? 'needs-approval' : 'is-read-only'}>{row.safetyLabel}</span>
          {!row.isOwn && row.sourceLabel && <span>{row.sourceLabel}</span>}
          {row.lastRunLabel && <span>{row.lastRunLabel}</span>}
          {isSubmitting && <span>Verifying</span>}
        </small>
      </div>
      {!isSelecting && <WorkflowRunButton {...props} />}
      {!isSelecting && row.isOwn && <WorkflowRowMenu {...props} />}
    </li>
  );
}

function WorkflowRunButton({ row: { workflow, runLabel }, store }: RowProps) {
  const [isRunning, setRunning] = useState(false);

  async function run(): Promise<void> {
    setRunning(true);
    await store.run(workflow);
    setRunning(false);
  }

  return (
    <Button
      variant="soft"
      size="compact"
      aria-busy={isRunning}
      disabled={isRunning || workflow.needsRerecord}
      title={workflow.needsRerecord ? 'Record this automation again from a clean starting state' : undefined}
      onClick={run}
    >
      <Play size={14} aria-hidden="true" />
      {isRunning ? 'Opening task' : runLabel}
    </Button>
  );
}

function WorkflowRowMenu({
  row: { workflow, displayName },
  store,
  isSubmitting,
  onOpenPublishing,
}: RowProps) {
  const [isOpen, setOpen] = useState(false);
  const [anchor, first] = [useRef<HTMLButtonElement>(null), useRef<HTMLButtonElement>(null)];
  const { id, pinned, recording, needsRerecord, communitySubmission } = workflow;
  const canSubmit =
    Boolean(recording?.steps.length) && !needsRerecord && (!communitySubmission || wasTurnedDown(workflow));
  const submitLabel = isSubmitting ? 'Verifying' : wasTurnedDown(workflow) ? 'Resubmit' : 'Submit';
  const items = [
    communitySubmission && { label: 'View submission', act: onOpenPublishing },
    canSubmit && { label: submitLabel, act: () => store.submitForReview(workflow), isBusy: isSubmitting },
    { label: pinned ? 'Remove from frequent' : 'Add to frequent', act: () => store.setPinned(id, !pinned) },
    { label: 'Delete automation', act: () => store.deleteOne(workflow), isDanger: true },
  ].flatMap((item) => item || []);

  return (
    <>
      <button
        ref={anchor}
        type="button"
        className="ui-icon-button"
        title="More actions"
        aria-label={`More actions for ${displayName}`}
        aria-haspopup="menu"
        aria-expanded={isOpen}
        onClick={() => setOpen(!isOpen)}
      >
        <Ellipsis size={16} aria-hidden="true" />
      </button>
      <Popover
        open={isOpen}
        anchor={anchor}
        placement="bottom-end"
        role="menu"
        aria-label={displayName}
        onDismiss={() => setOpen(false)}
        onShown={() => first.current?.focus()}
      >
        {items.map(({ label, act, isBusy, isDanger }, index) => (
          <button
            key={label}
            ref={index === 0 ? first : undefined}
            type="button"
            role="menuitem"
            className={classNames('ui-menu-item', isDanger && 'is-danger')}
            disabled={isBusy}
            onClick={() => {
              setOpen(false);
              anchor.current?.focus();
              act();
            }}
          >
            {label}
          </button>
        ))}
      </Popover>
    </>
  );
}
