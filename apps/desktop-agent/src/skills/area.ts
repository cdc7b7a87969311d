/*
 * Wires the skills area together: it builds the automation client, catalogs, packages, registry,
 * marketplace and personal agent service from what the runtime holds, and hands them on as a
 * service, turn tools, routes and a start step. The parts are made in the order in which they need
 * each other: the registry takes the packages and the client, and the marketplace takes the
 * registry's loader. What other areas provide is read from `services()` and `areas` inside the
 * callbacks, so at the time of a call and not while this area is being made.
 */
import type { Runtime, RuntimeArea } from '../area.ts';
import { ensureHostedAccess, requestMissingPolicy } from '../hosted/access/ensure-hosted-access.ts';
import { hasServiceAccess } from '../hosted/service-request.ts';
import { createSkillRoutes, type ResolveSkillRoute } from '../planner/skills/skill-route.ts';
import { answerWith } from '../routes/answer-bad-request.ts';
import { createRouteTable, type RouteTable } from '../runtime/route-table.ts';
import { marketplaceRoutes, personalAgentRoutes } from './agents/agent-routes.ts';
import { createMarketplace } from './agents/marketplace.ts';
import { createPersonalAgentService } from './agents/personal-agents.ts';
import type { AgentsAndSkills } from './agents-and-skills.ts';
import type { Skills } from './contract.ts';
import { independentAISkill } from './executor/ai-skills.ts';
import { executeRegisteredSkill } from './executor/execute-skill.ts';
import { createAutomationClient } from './hosted/automation-client.ts';
import { createSignedCatalogs } from './hosted/signed-catalog.ts';
import { createSkillPackages } from './registry/packages.ts';
import { createRegistry } from './registry/registry.ts';
import { skillCatalogRoutes, skillRoutes } from './registry/skill-routes.ts';

export function create(runtime: Runtime): RuntimeArea<Skills> {
  const { rootDir, runtimeVersion, hostedSession, hostedServices, productPolicy, releasePolicy } = runtime;
  const { ai, areas, services, backgroundJobs } = runtime;
  const { env } = process;
  // Interactive, because it is handed to routes that a person's action reaches. The warm-up in
  // `start` looks at the current access instead and prompts for nothing.
  const ensureAccess = () => ensureHostedAccess(hostedServices, { interactive: true });

  const client = createAutomationClient({ env, hostedSession, runtimeVersion });
  const catalogs = createSignedCatalogs({ rootDir, env, hostedSession });
  const packages = createSkillPackages({ rootDir, env, runtimeVersion });
  const registry = createRegistry({
    rootDir,
    runtimeVersion,
    productPolicy,
    releasePolicy,
    packages,
    client,
  });
  const { loadSkillRegistry } = registry;
  const marketplace = createMarketplace({
    rootDir,
    loadCatalog: catalogs.agents,
    loadSkillRegistry,
    releasePolicy,
  });
  const agents = createPersonalAgentService({
    rootDir,
    author: ai.authorPersonalAgentWithAI,
    saveConfiguration: client.savePersonalAgentConfiguration,
    removeConfiguration: client.removePersonalAgentConfiguration,
  });

  // The table of routes is made anew for each skill, so the providers and the calendar setting are
  // those of the moment. Where the directory and the client have a member of the same name, the
  // client's counts.
  const resolveSkillRoute: ResolveSkillRoute = (skill, options) =>
    createSkillRoutes({
      ...runtime,
      connections: { ...areas.providers.directory, ...areas.providers.client },
      googleWorkspaceApisDisabled: services().googleApps.calendarInvites.googleWorkspaceApisDisabled,
    })(skill, options);

  const agentsAndSkills: AgentsAndSkills = {
    loadSkillRegistry,
    resolveSkillRoute,
    independentAISkill,
    listKnownSkills: registry.listKnownSkills,
    // The resolver and the redirect address come after the spread, so they win over services of
    // the same name.
    executeRegisteredSkill: (call) =>
      executeRegisteredSkill(
        { ...services(), resolveSkillRoute, redirectUrl: areas.providers.redirectUrl },
        call,
      ),
    personalAgents: agents,
    resolveInstalledAgent: marketplace.resolveInstalledAgent,
    // Without service access the answer is null and the catalog is not asked for, so callers must
    // expect null.
    loadWorkflowCatalog: async (options) =>
      hasServiceAccess(env) ? (await catalogs.workflows(options)).workflows : null,
    planTaskWithBackend: client.planTaskWithBackend,
    fetchCommunityWorkflows: client.fetchCommunityWorkflows,
    fetchMyWorkflowSubmissions: client.fetchMyWorkflowSubmissions,
    submitWorkflowForReview: client.submitWorkflowForReview,
  };

  const reportRoutes: RouteTable = {
    'POST /api/reports/docx': answerWith('The report could not be created.', async (report) => {
      // The policy has to be there before the next line, which reads the report's look from it
      // without waiting.
      await requestMissingPolicy(hostedServices, productPolicy);
      const look = productPolicy.requireFeatureProductPolicy('reportExport');
      // Loaded when a report is asked for, so that starting the runtime does not load the document
      // code.
      const { createResearchReportDocument } = await import('./reports/report-document.ts');
      const { buffer, ...file } = await createResearchReportDocument(report, look);
      // The bytes travel as base64 text in `data`; `buffer` itself is kept out of the answer.
      return { ...file, data: buffer.toString('base64') };
    }),
  };
  // A step need not be unique: two slots below share step 22 and differ by name.
  const slot = (step: number, name: string, table: RouteTable) => ({
    step,
    name,
    create: () => createRouteTable(table),
  });

  return {
    service: {
      ensureCatalogSkill: registry.ensureCatalogSkill,
      ensureCatalogProvider: registry.ensureCatalogProvider,
      listDownloadedProviderConnections: packages.listDownloadedProviderConnections,
      loadSkills: async () => (await loadSkillRegistry()).skills,
    },
    turn: { agentsAndSkills },
    routes: [
      slot(
        3,
        'personalAgents',
        personalAgentRoutes({ agents, client, loadCommunity: catalogs.community, ensureAccess }),
      ),
      slot(19, 'reports', reportRoutes),
      slot(21, 'skills', skillRoutes(rootDir, registry)),
      slot(22, 'agentMarketplace', marketplaceRoutes(marketplace, ensureAccess)),
      slot(22, 'skillCatalog', skillCatalogRoutes(client, packages)),
    ],
    // Only with access that the profile has already. Without it both fail at once, and nobody minds.
    start() {
      // `allSettled` lets one catalog fail without failing the other or the job. The job is queued
      // only once access is known, and the empty handler keeps a refused access from becoming an
      // unhandled rejection.
      const warm = () => Promise.allSettled([catalogs.agents(), catalogs.workflows()]);
      hostedServices.currentAccess().then(
        () => backgroundJobs.enqueue(warm),
        () => {},
      );
    },
  };
}
