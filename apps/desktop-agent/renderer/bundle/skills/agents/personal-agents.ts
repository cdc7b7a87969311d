import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import { createEpoch } from '#shared/epoch.ts';
import { createSequence } from '#shared/sequence.ts';
import type { AccountStatus } from '#shared/settings/account.ts';
import type { PersonalAgentDraft, SavedAgent } from '#shared/skills/contract.ts';
import type { DialogOptions } from '../../../contracts/core/orvan-dialog.ts';
import type {
  AgentBuilderView,
  DraftLookup,
  PersonalAgentsFeature,
  PersonalAgentsPage,
  PersonalAgentsState,
  PublisherIdentity,
} from '../../../contracts/skills/personal-agents.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { saveTypedLater, type TypedSave } from '../../core/typed-saves.ts';
import {
  builderTurnResult,
  currentAgentRevision,
  personalAgentName,
  personalAgentRunContext,
} from './agent-records.ts';
import { type EditedDraft, editDraft } from './edited-draft.ts';
import { keepLibraryFilter, pendingLibraryFilter } from './library-filter.ts';
import { publishingReview } from './publishing-review.ts';

const STARTING = 'Personal agents are still starting.';
const FAILED = 'Personal agent request failed.';
const DRAFT_GONE = 'This agent draft is no longer available.';
const DRAFT_DISCARDED = 'This draft was discarded elsewhere. What you type here is not saved any more.';
const CHANGED_MEANWHILE =
  'What you typed was changed elsewhere, too. Now you see both: look at it, then save again.';
const CHECKING: PublisherIdentity = { status: 'loading', verified: false, primaryEmail: '' };

/** How often typed text is saved. No more than this much typing is lost with a page that dies. */
const KEEP_EVERY_MS = 400;

type Changes = NonNullable<ReturnType<EditedDraft['changes']>>;

/** The one owner of what a page knows about the agents that people build. */
export function createPersonalAgents(): PersonalAgentsFeature {
  const store = createObservableStore<PersonalAgentsState>({
    agents: [],
    drafts: [],
    community: [],
    activeDraft: null,
    libraryFilter: pendingLibraryFilter(),
    publisherIdentity: CHECKING,
    feedback: null,
    busy: false,
    error: '',
    failure: '',
  });
  const { patch, snapshot } = store;
  const refreshes = createEpoch();
  const identities = createEpoch();
  let configured: PersonalAgentsPage | null = null;
  /** The open draft. */
  let edited: EditedDraft | null = null;
  let keeping: TypedSave | undefined;
  let isSaving = false;
  /**
   * The channel to other windows. They may have the same draft open, and nobody should type over a text there
   * that is no longer the newest.
   */
  let otherWindows: BroadcastChannel | undefined;
  /** Saves typed text in its order. That waits for no answer of the Agent Builder, which may take long. */
  const queueTyped = createSequence();
  /** Runs operations in their order: the Agent Builder changes a draft, and drafts are saved and deleted. */
  const queueOperation = createSequence();

  function page(): PersonalAgentsPage {
    if (!configured) throw new Error(STARTING);
    return configured;
  }

  const list = async () => page().api.json('/api/personal-agents');
  const knownDraft = (draftId: string) =>
    [snapshot().activeDraft, ...snapshot().drafts].find((draft) => draft?.id === draftId);
  const activeDraftIs = (draftId: string) => snapshot().activeDraft?.id === draftId;
  const fail = (reason: unknown, failure: string) =>
    void patch({ error: errorMessage(reason) || FAILED, failure });

  async function refresh(): Promise<void> {
    const isLatest = refreshes.begin();
    try {
      const { agents = [], drafts = [], community = [] } = await list();
      if (!isLatest()) return;
      patch({ agents, drafts, community, error: '' });
      const open = drafts.find(({ id }) => activeDraftIs(id));
      if (open) takeDraft(open);
    } catch (reason) {
      if (isLatest()) fail(reason, 'Your agents could not be loaded');
    }
  }

  function setPublisherIdentity(account: Partial<AccountStatus>): PublisherIdentity {
    identities.begin();
    const primaryEmail = textOf(account.primaryEmail);
    const verified = account.verified === true && primaryEmail !== '';
    return patch({ publisherIdentity: { status: 'ready', verified, primaryEmail } }).publisherIdentity;
  }

  async function refreshPublisherIdentity(): Promise<PublisherIdentity> {
    const isLatest = identities.begin();
    try {
      const { account } = await page().api.json('/api/account');
      return isLatest() ? setPublisherIdentity(account) : snapshot().publisherIdentity;
    } catch {
      if (isLatest()) patch({ publisherIdentity: { ...CHECKING, status: 'unavailable' } });
      return snapshot().publisherIdentity;
    }
  }

  /**
   * Does something during which nothing else can be begun. `failure` tells the user what it was that didn't
   * work.
   */
  async function runBusy<Result>(
    failure: string,
    work: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    patch({ busy: true, error: '', failure: '' });
    showActiveDraft();
    try {
      return await work();
    } catch (reason) {
      if (!signal?.aborted) fail(reason, failure);
      throw reason;
    } finally {
      patch({ busy: false });
      showActiveDraft();
    }
  }

  function showActiveDraft(): void {
    const { activeDraft } = snapshot();
    if (activeDraft) configured?.renderBuilder(viewOf(activeDraft));
  }

  function showEdits(): void {
    if (edited) patch({ activeDraft: edited.view() });
    showActiveDraft();
  }

  function openDraft(draft: PersonalAgentDraft | null): void {
    if (edited?.changes()) void writeTyped().catch(tellNotKept);
    edited = draft && editDraft(draft);
    patch({ activeDraft: draft });
  }

  function forgetDraft(): void {
    edited = null;
    patch({ activeDraft: null });
  }

  /**
   * Takes the newest state of the open draft. An answer that concerns one which is no longer open changes
   * nothing here.
   */
  function takeDraft(draft: PersonalAgentDraft): void {
    if (!activeDraftIs(draft.id)) return;
    patch({ error: '' });
    showNewest(draft);
  }

  function showNewest(draft: PersonalAgentDraft): void {
    if (!activeDraftIs(draft.id)) return;
    edited?.take(draft);
    showEdits();
  }

  const tellNotKept = (reason: unknown) => {
    fail(reason, 'Your change could not be kept');
    showActiveDraft();
  };

  /** Saves what the person has typed, and nothing else: the rest may have been changed elsewhere. */
  function writeTyped(): Promise<void> {
    const own = edited;
    return queueTyped(async () => {
      const changes = own?.changes();
      if (!own || !changes) return;
      const draft = await writeFields(changes).catch((reason) => writeAfterSave(changes, reason));
      own.written(changes.profile);
      own.take(draft);
      if (own === edited) showEdits();
      otherWindows?.postMessage(draft);
    });
  }

  const writeFields = async (body: Changes) =>
    (await page().api.json('/api/personal-agents/draft/update', { method: 'POST', body })).draft;

  /**
   * Saves a change to a draft that is gone. Another window may have saved that as an agent meanwhile. The
   * change then begins the agent's next revision.
   */
  async function writeAfterSave(changes: Changes, reason: unknown): Promise<PersonalAgentDraft> {
    const { agents, drafts } = await list();
    if (drafts.some(({ id }) => id === changes.draftId)) throw reason;
    const saved = savedFrom(agents, changes.draftId);
    if (!saved) throw new Error(DRAFT_DISCARDED);
    const body = { agentId: saved.id };
    const { draft } = await page().api.json('/api/personal-agents/draft', { method: 'POST', body });
    return writeFields({ ...changes, draftId: draft.id });
  }

  function activeDraft(): PersonalAgentDraft {
    const { activeDraft: draft } = snapshot();
    if (!draft) throw new Error(DRAFT_GONE);
    return draft;
  }

  async function resolveDraftForBuilder(draftId: string): Promise<DraftLookup> {
    const { activeDraft: active } = snapshot();
    if (active?.id === draftId) return active;
    const { agents = [], drafts = [], community = [] } = await list();
    const draft = drafts.find(({ id }) => id === draftId);
    patch({ agents, drafts, community, error: '' });
    openDraft(draft ?? null);
    if (draft) return draft;
    const savedAgent = savedFrom(agents, draftId);
    const revision = savedAgent && currentAgentRevision(savedAgent);
    return revision
      ? { id: draftId, profile: revision.profile, icon: revision.icon, color: revision.color, savedAgent }
      : { id: draftId, unavailable: true };
  }

  function viewOf(found: DraftLookup): AgentBuilderView {
    if ('savedAgent' in found) return savedAgentView(found.savedAgent);
    if ('unavailable' in found) return { unavailable: { onViewAll: () => page().openAgentLibrary() } };
    const { busy, error } = snapshot();
    return {
      builder: {
        draft: found,
        busy,
        isSaving,
        error,
        changedMeanwhile: edited?.changedMeanwhile() ?? [],
        onUpdate: feature.update,
        onLeave: feature.leave,
        onSave: feature.save,
        onPreview: feature.preview,
        async onDiscard() {
          if (await feature.discard(found.id)) await page().openAgentLibrary();
        },
      },
    };
  }

  function savedAgentView(agent: SavedAgent): AgentBuilderView {
    return {
      agentName: personalAgentName(agent),
      saved: {
        agent,
        onStart: (prompt) => feature.start(agent, prompt),
        onEdit: () => feature.create(agent.id),
        onViewAll() {
          patch({ libraryFilter: 'personal' });
          keepLibraryFilter('personal');
          return page().openAgentLibrary();
        },
      },
    };
  }

  /** Notes that an agent was submitted. That outranks every refresh that is under way. */
  function recordSubmission(
    submitted: SavedAgent,
    reply: { agent?: SavedAgent; submission?: object },
  ): SavedAgent {
    refreshes.begin();
    const known = reply.agent?.id === submitted.id ? reply.agent : submitted;
    const revision = submitted.currentRevision;
    const submission = { status: 'submitted', ...known.submission, ...reply.submission, revision };
    const agent = { ...known, submission } as SavedAgent;
    const { agents } = snapshot();
    const place = agents.findIndex(({ id }) => id === agent.id);
    const title = 'Submitted for review';
    const detail = `${personalAgentName(agent)} revision ${revision} is now in review. It remains private until approved.`;
    patch({
      agents: place < 0 ? [...agents, agent] : agents.with(place, agent),
      error: '',
      feedback: { tone: 'success', title, detail },
    });
    return agent;
  }

  const feature: PersonalAgentsFeature = {
    subscribe: store.subscribe,
    snapshot,
    configure(given) {
      configured = given;
      otherWindows ??= new BroadcastChannel('orvanta-agent-drafts');
      otherWindows.onmessage = ({ data }) => showNewest(data);
    },
    setLibraryFilter: (libraryFilter) => void patch({ libraryFilter }),
    refresh,
    refreshPublisherIdentity,

    create: (agentId = null) =>
      runBusy('The draft could not be created', async () => {
        const body = { agentId };
        const { draft } = await page().api.json('/api/personal-agents/draft', { method: 'POST', body });
        openDraft(draft);
        await page().launchBuilder(draft);
        return draft;
      }),
    async open(draft) {
      patch({ error: '' });
      openDraft(draft);
      await page().launchBuilder(draft);
    },
    async select(draftId) {
      const found = await resolveDraftForBuilder(draftId);
      page().renderBuilder(viewOf(found));
      return found;
    },
    async activate(draftId) {
      const found = await feature.select(draftId);
      await page().launchBuilder(found);
      return found;
    },
    close() {
      patch({ error: '' });
      openDraft(null);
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

    update(fields, shown) {
      edited?.type(fields, shown);
      showEdits();
      keeping ??= saveTypedLater(() => {
        keeping = undefined;
        return writeTyped().catch(tellNotKept);
      }, KEEP_EVERY_MS);
    },
    leave() {
      edited?.leave();
      showEdits();
      keeping?.now();
    },
    turn: (message, draftId = snapshot().activeDraft?.id ?? '', { userMessageId = null, signal } = {}) =>
      runBusy(
        'The Agent Builder could not answer',
        async () => {
          const { id } = await resolveDraftForBuilder(draftId);
          await writeTyped().catch(tellNotKept);
          const { status, draft } = await queueOperation(() =>
            page().api.json('/api/personal-agents/draft/turn', {
              method: 'POST',
              headers: userMessageId ? { 'x-orvan-user-message-id': userMessageId } : {},
              body: { draftId: id, message, mode: 'build' },
              ...(signal && { signal }),
            }),
          );
          takeDraft(draft);
          otherWindows?.postMessage(draft);
          const said = draft.messages.at(-1)?.text || 'I updated the draft.';
          return builderTurnResult(draft, status === 'ready' ? 'completed' : 'needs_input', said);
        },
        signal,
      ),
    save() {
      isSaving = true;
      return runBusy('The agent could not be saved', async () => {
        const { agent, draftId } = await queueOperation(async () => {
          await writeTyped();
          if (edited && edited.changedMeanwhile().length > 0) {
            feature.leave();
            throw new Error(CHANGED_MEANWHILE);
          }
          const body = { draftId: activeDraft().id };
          return {
            ...body,
            ...(await page().api.json('/api/personal-agents/save', { method: 'POST', body })),
          };
        });
        if (activeDraftIs(draftId)) openDraft(null);
        await refresh();
        page().finishBuilder(savedAgentView(agent));
        return agent;
      }).finally(() => {
        isSaving = false;
        showActiveDraft();
      });
    },
    preview: (message) =>
      runBusy('The preview could not start', async () => {
        const { draft } = await queueOperation(async () => {
          await writeTyped();
          const body = { draftId: activeDraft().id, message, mode: 'preview' } as const;
          return page().api.json('/api/personal-agents/draft/turn', { method: 'POST', body });
        });
        takeDraft(draft);
        const identity = { personalAgentDraftId: draft.id, agentName: draft.profile.name };
        return page().run(message, personalAgentRunContext(identity, draft.profile.description));
      }),
    async discard(draftId) {
      const draft = await queueOperation(async () => knownDraft(draftId));
      if (draft && holdsText(draft) && !(await page().confirmOrvanAction(discardQuestion(draft))))
        return false;
      await runBusy('The draft could not be discarded', async () => {
        const { drafts: kept } = snapshot();
        patch({ drafts: kept.filter(({ id }) => id !== draftId) });
        if (activeDraftIs(draftId)) forgetDraft();
        try {
          const { drafts } = await queueOperation(async () => {
            // What was typed last may still be on its way into the draft.
            await queueTyped(async () => {});
            return page().api.json('/api/personal-agents/draft/delete', {
              method: 'POST',
              body: { draftId },
            });
          });
          if (Array.isArray(drafts)) patch({ drafts });
        } catch (reason) {
          patch({ drafts: kept });
          throw reason;
        }
      });
      return true;
    },

    async start(agent, prompt) {
      const agentName = personalAgentName(agent);
      const identity = { personalAgentId: agent.id, personalAgentRevision: agent.currentRevision, agentName };
      const { description, starters = [] } = currentAgentRevision(agent)?.profile ?? {};
      const context = personalAgentRunContext(identity, description);
      if (prompt) return page().run(prompt, context);
      const greeting = description || `What can ${agentName} do for you?`;
      const pendingExecution = { ...context.pendingExecution, followUpSuggestions: [...starters] };
      return page().run(greeting, { ...context, pendingExecution, initialAssistantMessage: greeting });
    },
    remove: (agent) =>
      runBusy('The agent could not be deleted', async () => {
        const isConfirmed = await page().confirmOrvanAction({
          title: `Delete ${personalAgentName(agent)}?`,
          detail:
            'The saved definition will be removed from this device. Existing conversation history stays readable, but it cannot continue with this agent.',
          confirmLabel: 'Delete agent',
          tone: 'danger',
        });
        if (!isConfirmed) return;
        const body = { agentId: agent.id };
        await page().api.json('/api/personal-agents/delete', { method: 'POST', body });
        await refresh();
      }),
    submit: (agent) =>
      runBusy('Submission failed', async () => {
        patch({ feedback: null });
        const { account } = await page().api.json('/api/account');
        const { verified, primaryEmail } = setPublisherIdentity(account);
        if (!verified) {
          const wantsToVerify = await page().confirmOrvanAction({
            eyebrow: 'Publisher identity',
            title: 'Verify your email to publish',
            detail:
              'Community submissions require a verified publisher identity. Verify your email, then return and submit this agent for review.',
            confirmLabel: 'Verify email',
          });
          if (!wantsToVerify) return null;
          await page().verifyPublisherIdentity();
          await refreshPublisherIdentity();
          return null;
        }
        if (!(await page().confirmOrvanAction(publishingReview(agent, primaryEmail)))) return undefined;
        const body = { agentId: agent.id, revision: agent.currentRevision, publishConsent: true } as const;
        const reply = await page().api.json('/api/personal-agents/submit', { method: 'POST', body });
        return recordSubmission(agent, reply);
      }),
    install: (id) =>
      runBusy('The agent could not be added', async () => {
        const body = { id };
        const { agent } = await page().api.json('/api/personal-agents/community/install', {
          method: 'POST',
          body,
        });
        await refresh();
        return agent;
      }),
    async sharePublished(agentId) {
      if (!configured) throw new Error('Sharing is unavailable in this window.');
      const copied = await configured.copyPublishedAgentLink(agentId);
      if (copied?.ok === false) throw new Error('Could not copy the agent link.');
      return copied;
    },
    openPublishing: async () => page().openPublishing(),
  };
  return feature;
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

/** The agent with this id, or that this draft was saved as. */
function savedFrom(agents: readonly SavedAgent[], id: string): SavedAgent | undefined {
  return agents.find(
    (agent) => agent.id === id || agent.revisions.some(({ sourceDraftId }) => sourceDraftId === id),
  );
}
