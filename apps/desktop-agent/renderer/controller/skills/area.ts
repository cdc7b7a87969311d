import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';
import { type AgentPages, createAgentPages, wireAgentsPage } from './agent-pages.ts';
import { createAgentTabs } from './agent-tabs.ts';
import { connectSettingsAsk } from './settings-conversation.ts';

export interface SkillsParts {
  readonly agentPages: AgentPages;
}

export const skillsArea: ControllerArea<SkillsParts> = {
  parts: { agentPages: createAgentPages },
  localAgents: () => ({
    personalAgentDraft: ({ message, draftId }, signal, { userMessageId }) =>
      feature('personalAgents').turn(message, draftId, { userMessageId, signal }),
  }),
  start(page) {
    configurePersonalAgents(page);
    const launch = (agentId: string, taskId: string) =>
      window.orvanBrowser?.internalAction?.({ type: 'launch-agent', agentId, taskId });
    if (page.document.isInternal) {
      // Tasks have their tabs in the window around this page.
      feature('agentDocument').configure({
        async open(url) {
          const address = feature('agentDocument').parseUrl(url);
          return address !== null && (await launch(address.agentId, address.taskId))?.ok === true;
        },
      });
      return wireAgentsPage(page);
    }
    feature('agentDocument').configure(createAgentTabs(page));
    connectSettingsAsk(page);
    reviewSharedAgents(page);
    page.homeCardLaunch.offer({ agent_create: () => feature('personalAgents').create() });
  },
};

function configurePersonalAgents(page: PageParts): void {
  feature('personalAgents').configure({
    api: window.OrvanApi,
    confirmOrvanAction: (options) => page.dialogs.confirmOrvanAction(options),
    run: (message, options) => page.turns.startNewTask(message, '', options),
    verifyPublisherIdentity: () => page.settings.beginAccountIdentityChange({ source: 'agent_submission' }),
    launchBuilder: (found) => page.agentPages.enterAgentBuilderBrowser(found),
    renderBuilder: (view) => feature('agentBuilderPage').render(view),
    finishBuilder: (view) => page.agentPages.finishBuilder(view),
    openAgentLibrary: () => page.agentPages.openAgents(),
    openPublishing: () => page.settings.openHostedAccount('community'),
    copyPublishedAgentLink: async (agentId) =>
      window.orvanBrowser?.internalAction?.({ type: 'copy-agent-link', agentId }),
  });
}

function reviewSharedAgents(page: PageParts): void {
  const agents = feature('personalAgents');
  feature('sharedAgentReview').init({
    api: window.OrvanApi,
    openOrvanDialog: (options) => page.dialogs.openOrvanDialog(options),
    launchCatalogAgent: (agentId) => page.agentPages.openCatalogAgent(agentId),
    openTestDraft: (draft) => agents.open(draft),
    async installCommunityAgent(agentId) {
      const agent = await agents.install(agentId);
      return agents.start(agent);
    },
  });
}
