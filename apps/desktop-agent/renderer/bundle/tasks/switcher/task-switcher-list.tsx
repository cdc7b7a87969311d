import { render } from 'preact';
import type {
  CurrentRowStatus,
  TaskSwitcherFeature,
  TaskSwitcherList,
  TaskSwitcherRow,
} from '../../../contracts/tasks/composer/task-switcher.ts';
import { classNames } from '../../core/controls/class-names.ts';
import { flushSync } from '../../core/flush-sync.ts';
import { surfaceState } from '../../core/surface-state.ts';
import './task-switcher.css';

type SelectTask = (taskId: string, event: MouseEvent) => void;

export function createTaskSwitcher(root: Element | null): TaskSwitcherFeature {
  const panel = surfaceState('taskSwitcher');
  let shown: TaskSwitcherList = {};
  let onSelect: SelectTask | undefined;

  function show(list: TaskSwitcherList): void {
    shown = list;
    if (!root) return;
    const rows = <Rows {...list} onSelect={(taskId, event) => onSelect?.(taskId, event)} />;
    flushSync(() => render(rows, root));
  }

  return {
    setVisible: (isVisible) => panel.patch('task-switcher', { hidden: !isVisible }),
    isVisible: () => panel.get('task-switcher').hidden === false,
    configure(handlers) {
      onSelect = typeof handlers.onSelect === 'function' ? handlers.onSelect : undefined;
    },
    render: show,
    updateCurrent({ status, statusClass, showStatusDot }: CurrentRowStatus) {
      const items = shown.items?.map((item) =>
        item.current ? { ...item, status, statusClass, showStatusDot } : item,
      );
      show({ ...shown, items });
    },
  };
}

function Rows({ items = [], emptyMessage, onSelect }: TaskSwitcherList & { readonly onSelect: SelectTask }) {
  if (items.length === 0)
    return emptyMessage ? <li className="task-switcher-empty">{emptyMessage}</li> : null;
  return items.map((item) => (
    <Row key={item.current ? 'current' : item.id} item={item} onSelect={onSelect} />
  ));
}

function Row({ item, onSelect }: { readonly item: TaskSwitcherRow; readonly onSelect: SelectTask }) {
  const { id, title, status, time, statusClass, showStatusDot, current } = item;
  return (
    <li>
      <button
        type="button"
        className={classNames('task-switcher-item', current && 'is-current', showStatusDot && 'has-status')}
        disabled={current}
        data-current-task={current ? 'true' : undefined}
        data-task-history-id={current ? undefined : id}
        onClick={(event) => onSelect(id, event)}
      >
        {showStatusDot && <span className={`task-switcher-status ${statusClass}`} aria-hidden="true" />}
        <strong dir="auto" title={title}>
          {title}
        </strong>
        <small>{[status, time].filter(Boolean).join(' · ')}</small>
      </button>
    </li>
  );
}
