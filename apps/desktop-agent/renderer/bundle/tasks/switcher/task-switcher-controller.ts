import { isRecord, listOf } from '#shared/checks.ts';
import { createEpoch } from '#shared/epoch.ts';
import type {
  SwitcherTask,
  TaskSwitcherControllerFeature,
  TaskSwitcherRow,
} from '../../../contracts/tasks/composer/task-switcher.ts';
import { createTaskTitles } from './task-titles.ts';

const MOST_ROWS = 5;

type StatusClass = TaskSwitcherRow['statusClass'];

export const taskSwitcherFeature: TaskSwitcherControllerFeature = {
  init(sources) {
    const { task, shell, history, view, format } = sources;
    const titles = createTaskTitles(sources);
    const refreshes = createEpoch();
    let saved: readonly SwitcherTask[] = [];
    let isDisposed = false;

    function isTaskShown(): boolean {
      const { selectedTabDocumentKind } = shell.state.snapshot();
      return selectedTabDocumentKind === 'task' || shell.state.presentation().taskOwnsBrowserDocument;
    }

    function isWanted(): boolean {
      if (task.privacy.isCurrent()) return false;
      const { taskHistoryOpen } = shell.state.snapshot();
      return isTaskShown() || task.getDraftOpen() || taskHistoryOpen || view.isDefaultHome();
    }

    const headerStatus = () => String(task.getStatus().children ?? '') || 'Open';

    function currentTask(): SwitcherTask | null {
      const id = task.getCurrentId();
      if (!id || !isTaskShown()) return null;
      const command = task.getInitialCommand() || task.getCommand();
      return {
        id,
        title: String(task.getTitle() ?? '') || format.titleFromCommand(command),
        command,
        status: headerStatus(),
        ok: task.getPhaseSnapshot(id).resultStatus === 'completed',
        updatedAt: new Date(task.getStartedAt() || Date.now()).toISOString(),
      };
    }

    function currentClass(id: string): StatusClass {
      const { phase, resultStatus } = task.getPhaseSnapshot(id);
      if (phase === 'working') return 'is-working';
      if (phase === 'needs_input') return 'is-waiting';
      return phase === 'complete' && resultStatus !== 'completed' ? 'is-blocked' : 'is-complete';
    }

    const needsInput = ({ id, status, result, preview }: SwitcherTask) =>
      status === 'needs_input' ||
      task.hasProposal(id) ||
      Boolean(format.authenticationService(result ?? { preview }));

    function savedStatus(entry: SwitcherTask): { status: string; statusClass: StatusClass } {
      if (entry.status === 'working') return { status: 'Working', statusClass: 'is-working' };
      if (needsInput(entry)) return { status: 'Needs input', statusClass: 'is-waiting' };
      if (entry.stopped) return { status: 'Stopped', statusClass: 'is-complete' };
      if (entry.discarded) return { status: 'Discarded', statusClass: 'is-complete' };
      if (entry.partlyDone) return { status: 'Partly done', statusClass: 'is-complete' };
      if (task.hasFollowUp(entry.id)) return { status: 'Follow-up queued', statusClass: 'is-waiting' };
      const status = entry.ok ? 'Completed' : format.failureStatus(entry.result ?? entry);
      const isComplete = entry.ok || entry.status === 'completed';
      return { status, statusClass: isComplete ? 'is-complete' : 'is-blocked' };
    }

    function rowOf(entry: SwitcherTask, { current = false } = {}): TaskSwitcherRow {
      const state = current
        ? { status: headerStatus(), statusClass: currentClass(entry.id) }
        : savedStatus(entry);
      return {
        id: entry.id,
        title: titles.taskListTitle(entry),
        time: entry.updatedAt ? format.historyTime(entry.updatedAt) : '',
        ...state,
        showStatusDot: state.statusClass !== 'is-complete',
        current,
      };
    }

    function withCurrent(entries: readonly SwitcherTask[], current: SwitcherTask | null): SwitcherTask[] {
      if (!current) return [...entries];
      if (!entries.some(({ id }) => id === current.id)) return [current, ...entries];
      return entries.map((entry) =>
        entry.id === current.id
          ? { ...entry, ...current, updatedAt: entry.updatedAt || current.updatedAt }
          : entry,
      );
    }

    function show(entries: readonly SwitcherTask[], current: SwitcherTask | null, emptyMessage = ''): void {
      const items = entries.map((entry) => rowOf(entry, { current: entry.id === current?.id }));
      view.render({ items, emptyMessage });
    }

    function hide(): void {
      view.setVisible(false);
      view.render({ items: [] });
    }

    function renderFilteredTaskHistory(): void {
      if (isDisposed || !shell.state.snapshot().taskHistoryOpen) return;
      const query = history.getQuery().trim().toLowerCase();
      const current = currentTask();
      const found = withCurrent(saved, current).filter((entry) =>
        `${titles.taskListTitle(entry)} ${entry.preview ?? ''}`.toLowerCase().includes(query),
      );
      show(found, current, 'No matching tasks');
    }

    function showRecent(): void {
      const current = currentTask();
      const seen = new Set<string>();
      const distinct = withCurrent(saved, current).filter((entry) => {
        const title = titles.displayTaskTitle(entry).toLowerCase();
        return !seen.has(title) && seen.add(title);
      });
      show(distinct.slice(0, MOST_ROWS), current);
    }

    async function refreshTaskSwitcher({ isCurrent = () => true, collapseOnHome = false } = {}) {
      if (isDisposed || !isCurrent()) return;
      const isLatest = refreshes.begin();
      const taskId = task.getCurrentId();
      if (!isWanted()) return hide();
      const current = currentTask();
      if (current) {
        view.setVisible(true);
        show([current], current);
      }
      const entries = await readHistory();
      if (!entries || !isLatest() || !isCurrent() || task.getCurrentId() !== taskId) return;
      saved = entries;
      if (!isWanted()) return hide();
      if (entries.length === 0 && !currentTask()) {
        history.close();
        return hide();
      }
      view.setVisible(true);
      const isFolded = collapseOnHome && view.isDefaultHome();
      view.setCollapsed(isFolded || shell.state.snapshot().taskSwitcherCollapsed);
      if (shell.state.snapshot().taskHistoryOpen) renderFilteredTaskHistory();
      else showRecent();
    }

    /** Reads the saved tasks. Null when that failed: what is shown stays as it was. */
    async function readHistory(): Promise<SwitcherTask[] | null> {
      try {
        const answer = await history.request('/api/task-history');
        const body: unknown = await answer.json();
        if (!answer.ok || !isRecord(body) || body.ok !== true) return null;
        return listOf(body.tasks) as SwitcherTask[];
      } catch {
        return null;
      }
    }

    return Object.freeze({
      ...titles,
      renderFilteredTaskHistory,
      refreshTaskSwitcher,
      updateCurrentTaskSwitcherItem() {
        const id = task.getCurrentId();
        if (!id || !isTaskShown()) return;
        const statusClass = currentClass(id);
        view.updateCurrent({
          status: headerStatus(),
          statusClass,
          showStatusDot: statusClass !== 'is-complete',
        });
      },
      getTaskSwitcherHistoryItems: () => saved,
      dispose() {
        isDisposed = true;
        refreshes.begin();
        saved = [];
      },
    });
  },
};
