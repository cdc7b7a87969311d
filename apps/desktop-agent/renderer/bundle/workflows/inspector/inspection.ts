// One opening of the inspector: instructions are edited, compiled into a draft, and that is tested or saved.
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import { isWithinDomain } from '#shared/web/web-url.ts';
import type { WorkflowDefinition } from '#shared/workflows/contract.ts';
import type { ApiGlobal } from '../../../contracts/globals/api.ts';
import type { InspectedWorkflow, InspectorHandlers } from '../../../contracts/workflows/library.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { workflowInstruction } from './inspector-view.ts';

export interface InspectionState {
  readonly workflow: InspectedWorkflow;
  /** The text of the editor. */
  readonly command: string;
  readonly editorOpen: boolean;
  /** What was compiled of exactly that text. An edit drops it. */
  readonly draft: { readonly draftId: string; readonly workflow: WorkflowDefinition } | null;
  /** The last draft stays on view while the next one is written. */
  readonly shownDraft: WorkflowDefinition | null;
  /** No automation can be made of exactly that text. */
  readonly isTurnedDown: boolean;
  readonly isReviewing: boolean;
  readonly isSaving: boolean;
  readonly status: string;
}

export interface InspectionSources extends InspectorHandlers {
  readonly api: ApiGlobal;
  /** Closes this opening, and no later one. */
  close(): void;
  /** Takes the text that isn't saved yet, empty once it is. */
  keep(command: string): void;
}

export type Inspection = ReturnType<typeof createInspection>;

const NOT_PREPARED = 'Could not prepare the automation.';

export function createInspection(
  opened: InspectedWorkflow,
  openEditor: boolean,
  sources: InspectionSources,
  unsaved = '',
) {
  const { api, close } = sources;
  const state = createObservableStore<InspectionState>({
    workflow: opened,
    command: unsaved || workflowInstruction(opened),
    editorOpen: openEditor || unsaved !== '',
    draft: null,
    shownDraft: null,
    isTurnedDown: false,
    isReviewing: false,
    isSaving: false,
    status: '',
  });
  const reviews = createEpoch();

  function dropDraft(status: string): void {
    reviews.begin();
    state.patch({ draft: null, isReviewing: false, status });
  }

  async function review(): Promise<void> {
    const isLatest = reviews.begin();
    const { command, workflow } = state.patch({
      draft: null,
      isTurnedDown: false,
      isReviewing: true,
      editorOpen: true,
      status: 'Preparing your automation…',
    });
    const body = { instructions: command.trim(), workflowId: workflow.id ?? null };
    const outcome = await api
      .request('/api/workflows/author', { method: 'POST', body })
      .then((response) => response.json())
      .then(
        (reply) =>
          reply.ok
            ? { draft: reply, shownDraft: reply.workflow, status: `${reply.message} Not tested yet.` }
            : 'message' in reply
              ? { isTurnedDown: true, status: reply.message || NOT_PREPARED }
              : { status: reply.error || NOT_PREPARED },
        (failure) => ({ status: errorMessage(failure) || NOT_PREPARED }),
      );
    if (isLatest()) state.patch({ ...outcome, isReviewing: false });
  }

  /**
   * Reviews the text at the first press on a button for its steps. Without those, it does nothing else, and
   * whoever pressed has to hear that.
   */
  async function reviewFirst(next: string): Promise<void> {
    await review();
    if (state.snapshot().draft) state.patch({ status: `The steps are updated. ${next}` });
  }

  async function run(): Promise<unknown> {
    const { draft } = state.snapshot();
    if (!draft) return reviewFirst('Press Test changes to try them.');
    sources.run(draft.workflow);
    return close();
  }

  async function save(): Promise<void> {
    const { draft } = state.snapshot();
    if (!draft) return reviewFirst('Press Save again.');
    state.patch({ isSaving: true });
    try {
      const body = { draftId: draft.draftId };
      const { workflow } = await api.json('/api/workflows/author/save', { method: 'POST', body });
      await sources.onSaved();
      if (state.snapshot().draft === draft) {
        sources.keep('');
        return close();
      }
      state.patch({ workflow: { ...workflow, source: 'user' } });
      dropDraft('Saved the reviewed version. Your newer instructions still need review.');
    } catch (failure) {
      state.patch({ status: errorMessage(failure) });
    } finally {
      state.patch({ isSaving: false });
    }
  }

  /** Changes the page on which a saved instruction starts. */
  async function changeWebsite(contextUrl: string): Promise<void> {
    const { workflow } = state.patch({ workflow: { ...state.snapshot().workflow, contextUrl } });
    const host = URL.parse(contextUrl)?.hostname ?? '';
    // An address outside the instruction's site moves it there.
    const domain = isWithinDomain(host, workflow.domain ?? '') ? {} : { domain: host };
    try {
      await api.json('/api/workflows/update', {
        method: 'POST',
        body: { id: workflow.id ?? '', contextUrl, ...(host && domain) },
      });
      await sources.onSaved();
    } catch (failure) {
      state.patch({ status: errorMessage(failure), editorOpen: true });
    }
  }

  return Object.freeze({
    state,
    close,
    review,
    run,
    save,
    changeWebsite,
    changeCommand(command: string): void {
      sources.keep(command);
      const { workflow, status } = state.patch({ command, isTurnedDown: false });
      // Before its first review, a new automation has no steps that the text could differ from.
      if (workflow.source === 'new' && status === '') return;
      dropDraft('Instructions changed. Review the updated steps before saving or testing.');
    },
  });
}
