import { createEpoch } from '#shared/epoch.ts';
import type { SavedAgent } from '#shared/skills/contract.ts';
import type {
  PersonalAgentsFeature,
  PersonalAgentsPage,
  PersonalAgentsState,
} from '../../../contracts/skills/personal-agents.ts';
import { createObservableStore } from '../../core/observable-store.ts';
import { personalAgentName, startAgent } from './agent-records.ts';
import { createDraftOperations } from './draft-operations.ts';
import { pendingLibraryFilter } from './library-filter.ts';
import { createOpenDraft, failureOf } from './open-draft.ts';
import { createPublishing, UNKNOWN_PUBLISHER } from './publishing.ts';

/** The one owner of what a page knows about the agents that people build. */
export function createPersonalAgents(): PersonalAgentsFeature {
  const store = createObservableStore<PersonalAgentsState>({
    agents: [],
    drafts: [],
    community: [],
    activeDraft: null,
    libraryFilter: pendingLibraryFilter(),
    publisherIdentity: UNKNOWN_PUBLISHER,
    feedback: null,
    busy: false,
    error: '',
    failure: '',
  });
  const { patch, snapshot } = store;
  const refreshes = createEpoch();
  let configured: PersonalAgentsPage | null = null;
  const openDraft = createOpenDraft({ store, page, show });
  const { viewOf, ...drafts } = createDraftOperations({ store, openDraft, runBusy, page, refresh, show });
  const publishing = createPublishing(store, page);

  function page(): PersonalAgentsPage {
    if (!configured) throw new Error('Personal agents are still starting.');
    return configured;
  }

  function show(): void {
    const { activeDraft } = snapshot();
    if (activeDraft) configured?.renderBuilder(viewOf(activeDraft));
  }

  async function refresh(): Promise<void> {
    const isLatest = refreshes.begin();
    try {
      const { agents = [], drafts = [], community = [] } = await page().api.json('/api/personal-agents');
      if (!isLatest()) return;
      patch({ agents, drafts, community, error: '' });
      const open = drafts.find(({ id }) => openDraft.is(id));
      if (open) openDraft.take(open);
    } catch (reason) {
      if (isLatest()) patch(failureOf(reason, 'Your agents could not be loaded'));
    }
  }

  async function runBusy<Result>(
    failure: string,
    work: () => Promise<Result>,
    signal?: AbortSignal,
  ): Promise<Result> {
    patch({ busy: true, error: '', failure: '' });
    show();
    try {
      return await work();
    } catch (reason) {
      if (!signal?.aborted) patch(failureOf(reason, failure));
      throw reason;
    } finally {
      patch({ busy: false });
      show();
    }
  }

  function showSubmitted(agent: SavedAgent): void {
    // A list that was asked for before doesn't know of the submission.
    refreshes.begin();
    const { agents } = snapshot();
    const place = agents.findIndex(({ id }) => id === agent.id);
    const title = 'Submitted for review';
    const detail = `${personalAgentName(agent)} revision ${agent.submission?.revision} is now in review. It remains private until approved.`;
    patch({
      agents: place < 0 ? [...agents, agent] : agents.with(place, agent),
      error: '',
      feedback: { tone: 'success', title, detail },
    });
  }

  return {
    ...drafts,
    subscribe: store.subscribe,
    snapshot,
    configure(given) {
      configured = given;
      openDraft.listenToOtherWindows();
    },
    setLibraryFilter: (libraryFilter) => void patch({ libraryFilter }),
    refresh,
    refreshPublisherIdentity: publishing.refreshPublisherIdentity,
    update: openDraft.type,
    leave: openDraft.leave,

    start: async (agent, prompt) => startAgent(page(), agent, prompt),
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
        const submitted = await publishing.submit(agent);
        if (submitted) showSubmitted(submitted);
        return submitted;
      }),
    install: (id) =>
      runBusy('The agent could not be added', async () => {
        const body = { id };
        const path = '/api/personal-agents/community/install';
        const { agent } = await page().api.json(path, { method: 'POST', body });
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
}
