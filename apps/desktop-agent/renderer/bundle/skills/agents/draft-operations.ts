import { textOf } from '#shared/checks.ts';
import { createSequence } from '#shared/sequence.ts';
import type { PersonalAgentDraft, SavedAgent } from '#shared/skills/contract.ts';
import type { DialogOptions } from '../../../contracts/core/orvan-dialog.ts';
import type { ObservableStore } from '../../../contracts/observable.ts';
import type {
  AgentBuilderView,
  DraftLookup,
  PersonalAgentsFeature,
  PersonalAgentsPage,
  PersonalAgentsState,
} from '../../../contracts/skills/personal-agents.ts';
import {
  builderTurnResult,
  currentAgentRevision,
  personalAgentName,
  personalAgentRunContext,
  startAgent,
} from './agent-records.ts';
import { keepLibraryFilter } from './library-filter.ts';
import { type OpenDraft, savedFrom } from './open-draft.ts';

const DRAFT_GONE = 'This agent draft is no longer available.';
const CHANGED_MEANWHILE =
  'What you typed was changed elsewhere, too. Now you see both: look at it, then save again.';

/** Does something during which nothing else can be begun. `failure` tells the user what it was that didn't work. */
export type RunBusy = <Result>(
  failure: string,
  work: () => Promise<Result>,
  signal?: AbortSignal,
) => Promise<Result>;

interface DraftOperationsParts {
  readonly store: ObservableStore<PersonalAgentsState>;
  readonly openDraft: OpenDraft;
  readonly runBusy: RunBusy;
  page(): PersonalAgentsPage;
  refresh(): Promise<void>;
  /** Draws the open draft anew. */
  show(): void;
}

type DraftOperations = Pick<
  PersonalAgentsFeature,
  | 'create'
  | 'open'
  | 'select'
  | 'activate'
  | 'close'
  | 'details'
  | 'welcome'
  | 'turn'
  | 'save'
  | 'preview'
  | 'discard'
> & { viewOf(found: DraftLookup): AgentBuilderView };

/** What is done with the drafts of agents, from the first word to the saved agent, and what the builder's page shows. */
export function createDraftOperations(parts: DraftOperationsParts): DraftOperations {
  const { store, openDraft, runBusy, page, refresh } = parts;
  const { patch, snapshot } = store;
  let isSaving = false;
  /** Runs operations in their order: the Agent Builder changes a draft, and drafts are saved and deleted. */
  const queueOperation = createSequence();

  function activeDraftId(): string {
    const { activeDraft } = snapshot();
    if (!activeDraft) throw new Error(DRAFT_GONE);
    return activeDraft.id;
  }

  /** Opens the draft with this id, if there is one still. */
  async function find(draftId: string): Promise<DraftLookup> {
    const { activeDraft } = snapshot();
    if (activeDraft?.id === draftId) return activeDraft;
    const { agents = [], drafts = [], community = [] } = await page().api.json('/api/personal-agents');
    const draft = drafts.find(({ id }) => id === draftId);
    patch({ agents, drafts, community, error: '' });
    openDraft.open(draft ?? null);
    if (draft) return draft;
    const savedAgent = savedFrom(agents, draftId);
    const revision = savedAgent && currentAgentRevision(savedAgent);
    return revision
      ? { id: draftId, profile: revision.profile, icon: revision.icon, color: revision.color, savedAgent }
      : { id: draftId, unavailable: true };
  }

  // What the builder's page shows

  function viewOf(found: DraftLookup): AgentBuilderView {
    if ('savedAgent' in found) return viewOfSaved(found.savedAgent);
    if ('unavailable' in found) return { unavailable: { onViewAll: () => page().openAgentLibrary() } };
    const { busy, error } = snapshot();
    return {
      builder: {
        draft: found,
        busy,
        isSaving,
        error,
        changedMeanwhile: openDraft.changedMeanwhile(),
        onUpdate: openDraft.type,
        onLeave: openDraft.leave,
        onSave: save,
        onPreview: preview,
        async onDiscard() {
          if (await discard(found.id)) await page().openAgentLibrary();
        },
      },
    };
  }

  function viewOfSaved(agent: SavedAgent): AgentBuilderView {
    return {
      agentName: personalAgentName(agent),
      saved: {
        agent,
        onStart: (prompt) => startAgent(page(), agent, prompt),
        onEdit: () => create(agent.id),
        onViewAll() {
          patch({ libraryFilter: 'personal' });
          keepLibraryFilter('personal');
          return page().openAgentLibrary();
        },
      },
    };
  }

  // What is done with drafts

  const create: DraftOperations['create'] = (agentId = null) =>
    runBusy('The draft could not be created', async () => {
      const body = { agentId };
      const { draft } = await page().api.json('/api/personal-agents/draft', { method: 'POST', body });
      openDraft.open(draft);
      await page().launchBuilder(draft);
      return draft;
    });

  async function select(draftId: string): Promise<DraftLookup> {
    const found = await find(draftId);
    page().renderBuilder(viewOf(found));
    return found;
  }

  const turn: DraftOperations['turn'] = (
    message,
    draftId = snapshot().activeDraft?.id ?? '',
    { userMessageId = null, signal } = {},
  ) =>
    runBusy(
      'The Agent Builder could not answer',
      async () => {
        const { id } = await find(draftId);
        await openDraft.saveTypedOrTell();
        const { status, draft } = await queueOperation(() =>
          page().api.json('/api/personal-agents/draft/turn', {
            method: 'POST',
            headers: userMessageId ? { 'x-orvan-user-message-id': userMessageId } : {},
            body: { draftId: id, message, mode: 'build' },
            ...(signal && { signal }),
          }),
        );
        openDraft.take(draft);
        openDraft.tellOtherWindows(draft);
        const said = draft.messages.at(-1)?.text || 'I updated the draft.';
        return builderTurnResult(draft, status === 'ready' ? 'completed' : 'needs_input', said);
      },
      signal,
    );

  function save(): Promise<SavedAgent> {
    isSaving = true;
    return runBusy('The agent could not be saved', async () => {
      const { agent, draftId } = await queueOperation(async () => {
        await openDraft.saveTyped();
        if (openDraft.changedMeanwhile().length > 0) {
          openDraft.leave();
          throw new Error(CHANGED_MEANWHILE);
        }
        const body = { draftId: activeDraftId() };
        const reply = await page().api.json('/api/personal-agents/save', { method: 'POST', body });
        return { ...body, ...reply };
      });
      if (openDraft.is(draftId)) openDraft.open(null);
      await refresh();
      page().finishBuilder(viewOfSaved(agent));
      return agent;
    }).finally(() => {
      isSaving = false;
      parts.show();
    });
  }

  const preview = (message: string) =>
    runBusy('The preview could not start', async () => {
      const { draft } = await queueOperation(async () => {
        await openDraft.saveTyped();
        const body = { draftId: activeDraftId(), message, mode: 'preview' } as const;
        return page().api.json('/api/personal-agents/draft/turn', { method: 'POST', body });
      });
      openDraft.take(draft);
      const identity = { personalAgentDraftId: draft.id, agentName: draft.profile.name };
      return page().run(message, personalAgentRunContext(identity, draft.profile.description));
    });

  async function discard(draftId: string): Promise<boolean> {
    const draft = await queueOperation(async () => {
      const { activeDraft, drafts } = snapshot();
      return [activeDraft, ...drafts].find((known) => known?.id === draftId);
    });
    if (draft && holdsText(draft) && !(await page().confirmOrvanAction(discardQuestion(draft)))) return false;
    await runBusy('The draft could not be discarded', async () => {
      const { drafts: kept } = snapshot();
      patch({ drafts: kept.filter(({ id }) => id !== draftId) });
      if (openDraft.is(draftId)) openDraft.forget();
      try {
        const { drafts } = await queueOperation(async () => {
          // What was typed last may still be on its way into the draft.
          await openDraft.whenSaved();
          const body = { draftId };
          return page().api.json('/api/personal-agents/draft/delete', { method: 'POST', body });
        });
        if (Array.isArray(drafts)) patch({ drafts });
      } catch (reason) {
        patch({ drafts: kept });
        throw reason;
      }
    });
    return true;
  }

  return {
    viewOf,
    create,
    select,
    turn,
    save,
    preview,
    discard,
    async open(draft) {
      patch({ error: '' });
      openDraft.open(draft);
      await page().launchBuilder(draft);
    },
    async activate(draftId) {
      const found = await select(draftId);
      await page().launchBuilder(found);
      return found;
    },
    close() {
      patch({ error: '' });
      openDraft.open(null);
      return refresh();
    },
    details: (draft = snapshot().activeDraft) => draft && viewOf(draft),
    welcome(draft = snapshot().activeDraft) {
      if (!draft) return null;
      const name = draft.profile.name || 'this agent';
      const text = draft.agentId
        ? `Let’s refine ${name}. Tell me what should change, or edit the details beside this chat.`
        : 'What should this agent specialize in, and what should a great result look like?';
      return builderTurnResult(draft, 'needs_input', text);
    },
  };
}

const holdsText = ({ profile, messages }: PersonalAgentDraft) =>
  messages.length > 0 ||
  Object.values(profile)
    .flat()
    .some((text) => textOf(text).trim());

function discardQuestion({ profile, agentId }: PersonalAgentDraft): DialogOptions {
  return {
    title: `Discard the draft${profile.name ? ` of ${profile.name}` : ''}?`,
    detail: `What was written in it will be deleted.${agentId ? ' The saved agent stays as it is.' : ''}`,
    confirmLabel: 'Discard draft',
    tone: 'danger',
  };
}
