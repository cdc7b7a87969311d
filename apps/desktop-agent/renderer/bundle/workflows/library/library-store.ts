// The library as the page holds it, and what the user does to its automations.
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import type { LibraryWorkflow } from '#shared/workflows/contract.ts';
import { publishingQuestion } from '#shared/workflows/publishing-question.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { LibraryHandlers } from '../../../contracts/workflows/library.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import type { LibraryPresentation } from './library-rows.ts';

export interface LibraryState {
  /** `error` only while no load has ever succeeded. */
  readonly status: 'loading' | 'error' | 'ready';
  readonly workflows: readonly LibraryWorkflow[];
  readonly presentation: LibraryPresentation | null;
  /** Hidden from the moment at which their deletion begins. */
  readonly deletedIds: readonly string[];
  readonly submittingIds: readonly string[];
  /** Null outside selection mode. */
  readonly selectedIds: readonly string[] | null;
  readonly notice: { readonly text: string; readonly isError: boolean } | null;
}

export type LibraryStore = ReturnType<typeof createLibraryStore>;

const NAMED_AT_MOST = 3;

export const wasTurnedDown = ({ communitySubmission }: LibraryWorkflow) =>
  communitySubmission?.status === 'rejected' || communitySubmission?.status === 'revoked';

export function createLibraryStore(
  api: Pick<ApiGlobal, 'json'>,
  handlers: Pick<LibraryHandlers, 'confirm' | 'run'>,
) {
  const state = createObservableStore<LibraryState>({
    status: 'loading',
    workflows: [],
    presentation: null,
    deletedIds: [],
    submittingIds: [],
    selectedIds: null,
    notice: null,
  });
  const loads = createEpoch();
  const notify = (text: string, isError = true) => void state.patch({ notice: { text, isError } });

  function mark(list: 'deletedIds' | 'submittingIds', ids: readonly string[], isMarked: boolean): void {
    const others = state.snapshot()[list].filter((id) => !ids.includes(id));
    state.patch({ [list]: isMarked ? [...others, ...ids] : others });
  }

  async function refresh(): Promise<void> {
    const isLatest = loads.begin();
    const { notice: seen } = state.snapshot();
    const reply = await api.json('/api/workflows', { cache: 'no-store' }).catch(() => null);
    if (!isLatest()) return;
    if (reply) {
      const workflows = reply.groups.flatMap((group) =>
        group.workflows.map((workflow) => ({ ...workflow, domain: workflow.domain || group.domain })),
      );
      // What was said meanwhile is news.
      const { notice } = state.snapshot();
      const { presentation } = reply;
      state.patch({ status: 'ready', workflows, presentation, notice: notice === seen ? null : notice });
    } else if (state.snapshot().status === 'ready') {
      notify('Could not refresh automations. Showing the last loaded list.');
    } else {
      state.patch({ status: 'error' });
    }
  }

  async function setPinned(id: string, pinned: boolean): Promise<void> {
    await api.json('/api/workflows/pin', { method: 'POST', body: { id, pinned } }).then(refresh, () => null);
  }

  async function submitForReview(workflow: LibraryWorkflow): Promise<void> {
    const { id } = workflow;
    if (state.snapshot().submittingIds.includes(id)) return;
    const isAgain = wasTurnedDown(workflow);
    mark('submittingIds', [id], true);
    try {
      const isConfirmed = await handlers.confirm({
        title: isAgain ? 'Resubmit this automation?' : 'Submit this automation for review?',
        ...publishingQuestion(workflow.recording ?? {}),
        comesUnasked: true,
        confirmLabel: isAgain ? 'Verify and resubmit' : 'Verify and submit',
      });
      if (!isConfirmed) return;
      const { result } = await api.json('/api/workflows/submit-recorded', { method: 'POST', body: { id } });
      if (result.needsLogin) throw new Error(result.message);
      const submission = result.workflowSubmission;
      if (!submission?.submitted)
        throw new Error(submission?.reason || 'The backend did not accept the automation.');
      // A load clears the notice.
      await refresh();
      notify('Verified and submitted for admin review. It will be shared after approval.', false);
    } catch (error) {
      notify(errorMessage(error) || 'Could not submit that automation.');
    } finally {
      mark('submittingIds', [id], false);
    }
  }

  /** Hides them at once, and brings them back when the runtime refuses. */
  async function remove(ids: readonly string[], request: Promise<unknown>, fallback: string) {
    mark('deletedIds', ids, true);
    try {
      await request;
    } catch (error) {
      mark('deletedIds', ids, false);
      await refresh();
      return notify(errorMessage(error) || fallback);
    }
    state.patch({ selectedIds: null });
    await refresh();
  }

  async function deleteOne({ id, name }: LibraryWorkflow): Promise<void> {
    const detail = `“${name || 'This automation'}” will be permanently removed.`;
    const question = { title: 'Delete automation?', detail, confirmLabel: 'Delete', tone: 'danger' };
    if (!(await handlers.confirm(question))) return;
    const request = api.json('/api/workflows/delete', { method: 'POST', body: { id } });
    await remove([id], request, 'Could not delete that automation.');
  }

  async function deleteMany(workflows: readonly LibraryWorkflow[]): Promise<void> {
    const ids = workflows.map(({ id }) => id);
    const named = workflows.slice(0, NAMED_AT_MOST).map(({ name }) => `“${name || 'Untitled automation'}”`);
    const rest = ids.length > named.length ? ` and ${ids.length - named.length} more` : '';
    const isConfirmed = await handlers.confirm({
      title: `Delete ${ids.length} automations?`,
      detail: `${named.join(', ')}${rest} will be permanently removed.`,
      confirmLabel: `Delete ${ids.length}`,
      tone: 'danger',
    });
    if (!isConfirmed) return;
    const request = api.json('/api/workflows/delete-many', { method: 'POST', body: { ids } });
    await remove(ids, request, 'Could not delete selected automations.');
  }

  return Object.freeze({
    state,
    refresh,
    setPinned,
    submitForReview,
    deleteOne,
    deleteMany,
    run: (workflow: LibraryWorkflow) =>
      handlers.run(workflow).catch(() => notify('This automation could not be started. Please try again.')),
    setSelecting: (isSelecting: boolean) => void state.patch({ selectedIds: isSelecting ? [] : null }),
    toggleSelected(id: string): void {
      const selected = state.snapshot().selectedIds ?? [];
      state.patch({
        selectedIds: selected.includes(id) ? selected.filter((one) => one !== id) : [...selected, id],
      });
    },
  });
}
