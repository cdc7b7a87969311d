import { errorMessage } from '#shared/coded-error.ts';
import { createSequence } from '#shared/sequence.ts';
import type { AgentProfile, PersonalAgentDraft, SavedAgent } from '#shared/skills/contract.ts';
import type { ObservableStore } from '../../../contracts/observable.ts';
import type { PersonalAgentsPage, PersonalAgentsState } from '../../../contracts/skills/personal-agents.ts';
import { saveTypedLater, type TypedSave } from '../../core/typed-saves.ts';
import { type EditedDraft, editDraft } from './edited-draft.ts';

const FAILED = 'Personal agent request failed.';
const DRAFT_DISCARDED = 'This draft was discarded elsewhere. What you type here is not saved any more.';

/** How often typed text is saved. No more than this much typing is lost with a page that dies. */
const KEEP_EVERY_MS = 400;

type Changes = NonNullable<ReturnType<EditedDraft['changes']>>;

interface OpenDraftParts {
  readonly store: ObservableStore<PersonalAgentsState>;
  page(): PersonalAgentsPage;
  /** Draws the open draft anew. */
  show(): void;
}

export type OpenDraft = ReturnType<typeof createOpenDraft>;

/**
 * The draft that is open in the Agent Builder: holds what is typed into it, saves that, and follows what other windows
 * do to the same draft.
 */
export function createOpenDraft({ store, page, show }: OpenDraftParts) {
  const { patch, snapshot } = store;
  let edited: EditedDraft | null = null;
  let nextSave: TypedSave | undefined;
  let otherWindows: BroadcastChannel | undefined;
  /** Saves typed text in its order. That waits for no answer of the Agent Builder, which may take long. */
  const queueTyped = createSequence();

  const is = (draftId: string) => snapshot().activeDraft?.id === draftId;

  function showEdits(): void {
    if (edited) patch({ activeDraft: edited.view() });
    show();
  }

  function showNewest(draft: PersonalAgentDraft): void {
    if (!is(draft.id)) return;
    edited?.take(draft);
    showEdits();
  }

  /** Saves what the person has typed, and nothing else: the rest may have been changed elsewhere. */
  function saveTyped(): Promise<void> {
    const own = edited;
    return queueTyped(async () => {
      const changes = own?.changes();
      if (!own || !changes) return;
      const draft = await sendChanges(changes).catch((reason) => sendToSavedAgent(changes, reason));
      own.written(changes.profile);
      own.take(draft);
      if (own === edited) showEdits();
      tellOtherWindows(draft);
    });
  }

  /** The same, for when nobody waits for it: a failure is shown. */
  const saveTypedOrTell = () =>
    saveTyped().catch((reason: unknown) => {
      patch(failureOf(reason, 'Your change could not be kept'));
      show();
    });

  const sendChanges = async (body: Changes) =>
    (await page().api.json('/api/personal-agents/draft/update', { method: 'POST', body })).draft;

  /**
   * Saves a change to a draft that is gone. Another window may have saved that as an agent meanwhile. The change then
   * begins the agent's next revision.
   */
  async function sendToSavedAgent(changes: Changes, reason: unknown): Promise<PersonalAgentDraft> {
    const { agents, drafts } = await page().api.json('/api/personal-agents');
    if (drafts.some(({ id }) => id === changes.draftId)) throw reason;
    const saved = savedFrom(agents, changes.draftId);
    if (!saved) throw new Error(DRAFT_DISCARDED);
    const body = { agentId: saved.id };
    const { draft } = await page().api.json('/api/personal-agents/draft', { method: 'POST', body });
    return sendChanges({ ...changes, draftId: draft.id });
  }

  /** Gives the other windows the newest draft, so that nobody types over an older one there. */
  function tellOtherWindows(draft: PersonalAgentDraft): void {
    otherWindows?.postMessage(draft);
  }

  return {
    is,
    saveTyped,
    saveTypedOrTell,
    tellOtherWindows,
    listenToOtherWindows(): void {
      otherWindows ??= new BroadcastChannel('orvanta-agent-drafts');
      otherWindows.onmessage = ({ data }) => showNewest(data);
    },
    /** Opens a draft in place of the one before, whose text is saved. Null only closes that. */
    open(draft: PersonalAgentDraft | null): void {
      if (edited?.changes()) void saveTypedOrTell();
      edited = draft && editDraft(draft);
      patch({ activeDraft: draft });
    },
    /** Closes the draft without saving what was typed. */
    forget(): void {
      edited = null;
      patch({ activeDraft: null });
    },
    /** Takes a draft's newest state from the runtime. One that isn't open (any more) changes nothing here. */
    take(draft: PersonalAgentDraft): void {
      if (!is(draft.id)) return;
      patch({ error: '' });
      showNewest(draft);
    },
    type(fields: Partial<AgentProfile>, shown: Partial<AgentProfile>): void {
      edited?.type(fields, shown);
      showEdits();
      nextSave ??= saveTypedLater(() => {
        nextSave = undefined;
        return saveTypedOrTell();
      }, KEEP_EVERY_MS);
    },
    /** The fields are left: they show again what the draft holds. */
    leave(): void {
      edited?.leave();
      showEdits();
      nextSave?.now();
    },
    changedMeanwhile: () => edited?.changedMeanwhile() ?? [],
    /** Settles when nothing typed is on its way to the runtime any more. */
    whenSaved: () => queueTyped(async () => {}),
  };
}

/** What the state says of an operation that failed. */
export function failureOf(reason: unknown, failure: string) {
  return { error: errorMessage(reason) || FAILED, failure };
}

/** The agent with this id, or that this draft was saved as. */
export function savedFrom(agents: readonly SavedAgent[], id: string): SavedAgent | undefined {
  return agents.find(
    (agent) => agent.id === id || agent.revisions.some(({ sourceDraftId }) => sourceDraftId === id),
  );
}
