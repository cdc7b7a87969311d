import { agentBuilderDocument } from '#shared/tabs/internal-documents.ts';
import { agentDocumentUrl } from '#shared/web/agent-document-url.ts';
import type { AgentBuilderView, DraftLookup } from '../../contracts/skills/personal-agents.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { focusOnceUsable } from '../start/focus-once-usable.ts';
import { createFormPlace } from './form-place.ts';

export type AgentPages = ReturnType<typeof createAgentPages>;

/** The ways to the Agents page, to the Agent Builder and to the agents themselves. */
export function createAgentPages(page: PageParts) {
  const { browser, view } = page.stores;
  const formPlace = createFormPlace(page.lifetime, 'agent-builder-page-root', page.document.draft);

  const openAgents = () => page.documents.enterInternalPreferencesBrowser('agents');
  const openCatalogAgent = (agentId: string) => page.browser.openInAppBrowser(agentDocumentUrl(agentId));

  /** Shows what a draft's id leads to, with Ask beside it as long as it is a draft. */
  async function enterAgentBuilderBrowser(found: DraftLookup): Promise<boolean> {
    if (page.document.kind !== 'agent-builder' || found.id !== page.document.draft)
      return page.documents.openNativeAgentBuilderDocument(found);
    const name = 'profile' in found ? found.profile.name : '';
    const { displayUrl } = agentBuilderDocument(found.id);
    view.app?.classList.remove('is-internal-home');
    view.app?.classList.add('is-agent-builder-page');
    browser.patch({
      preferencesRoute: 'agent-builder',
      agentBuilderDraftId: found.id,
      agentBuilderTitle: name ? `Build ${name}` : 'Agent Builder',
      activeBrowserViewId: null,
      currentBrowserUrl: displayUrl,
    });
    browser.setBrowserPanelVisible(true);
    const draft = 'messages' in found ? found : null;
    page.pageChat.showAgentBuilderDraft(found.id, draft?.messages ?? [], draft?.agentId);
    const isWrittenIn = await formPlace.returnToTyping();
    page.assistant.setBrowserComposerOpen(draft !== null, { focus: !isWrittenIn });
    document.documentElement.dataset.orvantaRouteReady = 'true';
    if (isWrittenIn) focusOnceUsable(view.app, page.lifetime);
    return true;
  }

  return Object.freeze({
    openAgents,
    openCatalogAgent,
    enterAgentBuilderBrowser,
    /** Shows the draft that the address of this document names. */
    async showFirstDraft(): Promise<boolean> {
      const found = await feature('personalAgents')
        .select(page.document.draft)
        .catch(() => null);
      return found !== null && enterAgentBuilderBrowser(found);
    },
    finishBuilder(saved: AgentBuilderView): void {
      if ('saved' in saved) page.pageChat.leaveAgentBuilderDraft(saved.saved.agent.id);
      page.assistant.setBrowserComposerOpen(false, { focus: false });
      document.title = 'agentName' in saved ? saved.agentName : 'Personal agent';
      feature('agentBuilderPage').render(saved);
    },
  });
}

/** Answers the buttons of the Agents page, which loads what it shows each time it is opened. */
export function wireAgentsPage(page: PageParts): void {
  const surface = window.OrvanRenderer.surfaceState('agents');
  const agents = feature('personalAgents');
  const catalog = feature('agentCatalog').createCatalogLoader({
    api: window.OrvanApi,
    render: (state) => surface.patch('catalog', { ...state }),
  });
  // The page itself tells what went wrong.
  const ignore = () => {};
  surface.on('create-agent', 'click', () => agents.create().catch(ignore));
  surface.on('agent-catalog-retry', 'click', () => catalog.load({ refresh: true }));
  const opening = new Set<string>();
  surface.on('agent-run', 'click', ({ currentTarget }) => {
    const { agentRun } = (currentTarget as HTMLElement).dataset;
    // Pressed again before its tab is there, it asks for the same.
    if (!agentRun || opening.has(agentRun)) return;
    opening.add(agentRun);
    void page.agentPages.openCatalogAgent(agentRun).finally(() => opening.delete(agentRun));
  });
  page.documents.onRoute(({ route }) => {
    const isShown = route === 'agents';
    surface.patch('agents-panel', { hidden: !isShown });
    if (!isShown) return;
    void catalog.load();
    void agents.refresh();
    void agents.refreshPublisherIdentity();
  });
}
