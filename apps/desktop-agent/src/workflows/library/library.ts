import { BRAND_NAME } from '#shared/brand-config.ts';
import {
  publicWorkflowPresentation,
  publicWorkflowSlug,
} from '#shared/catalog/public-workflow-presentation.ts';
import { oneLine } from '#shared/text/one-line.ts';
import type {
  LibraryWorkflow,
  PromotedWorkflow,
  PublicWorkflow,
  WorkflowDefinition,
  WorkflowGroup,
} from '#shared/workflows/contract.ts';
import { connectedDomainRequirementSatisfied } from '../../planner/connection-domains.ts';
import { hasRecordedSteps, sanitizeRecording } from '../recording/recording-format.ts';
import { type CatalogTools, loadSiteWorkflows } from './catalog.ts';
import { type CommunityTools, createCommunity } from './community.ts';
import { canonicalWorkflowCommand, normalizeWorkflowContextUrl, titleFromCommand } from './definitions.ts';
import { normalizedWorkflowText, runCountOf, workflowImplementationRank } from './identity.ts';
import { createUserWorkflows, type UserWorkflowTools } from './user-store.ts';

type Tools = UserWorkflowTools & CatalogTools & Omit<CommunityTools, 'userWorkflows'>;

export interface LibraryTools extends Omit<Tools, 'skills'> {
  readonly skills: () => ReturnType<UserWorkflowTools['skills']> &
    ReturnType<CatalogTools['skills']> &
    ReturnType<CommunityTools['skills']>;
}

export type WorkflowLibrary = ReturnType<typeof createWorkflowLibrary>;

/** All workflows that the user can run: their own, the community's and the catalog's. Nothing is cached here. */
export function createWorkflowLibrary(tools: LibraryTools) {
  const { productPolicy, releasePolicy } = tools;
  const userWorkflows = createUserWorkflows(tools);
  const community = createCommunity({ ...tools, userWorkflows });
  const commandOf = (workflow: WorkflowDefinition) => canonicalWorkflowCommand(workflow, productPolicy);

  async function listStored(): Promise<WorkflowDefinition[]> {
    return (
      await Promise.all([userWorkflows.listUserWorkflows(), community.listCommunityWorkflows()])
    ).flat();
  }

  /** Finds a workflow wherever it is. The catalog is asked only when neither store has one. */
  async function findAnywhere(
    fits: (workflow: WorkflowDefinition) => boolean,
  ): Promise<WorkflowDefinition | null> {
    return (await listStored()).find(fits) ?? (await loadSiteWorkflows(tools)).find(fits) ?? null;
  }

  /** Whether several of the user's workflows fit that have steps. None is guessed then. */
  async function areSeveralMeant(isMeant: (workflow: WorkflowDefinition) => boolean): Promise<boolean> {
    const own = (await userWorkflows.listUserWorkflows()).filter(isMeant);
    return own.filter((workflow) => workflowImplementationRank(workflow) > 1).length > 1;
  }

  async function listWorkflowsByDomain(availableDomains: readonly string[]): Promise<WorkflowGroup[]> {
    const [catalog, own, shared] = await Promise.all([
      loadSiteWorkflows(tools, { staleWhileRevalidate: true }).catch(() => []),
      userWorkflows.listUserWorkflows(),
      community.listCommunityWorkflows(),
    ]);
    const isOffered = (workflow: WorkflowDefinition) => releasePolicy.isWorkflowEnabledForRelease(workflow);
    const ownSubmissions = new Set(own.map(({ communitySubmission }) => communitySubmission?.id));
    return groupByDomain([
      ...catalog.filter((one) =>
        connectedDomainRequirementSatisfied(one.requiresConnectedDomains, availableDomains),
      ),
      ...own.filter(isOffered).map((workflow) => userEntry(workflow, commandOf(workflow))),
      ...shared
        .filter((one) => isOffered(one) && !ownSubmissions.has(one.communitySubmission?.id))
        .map(communityEntry),
    ]);
  }

  async function listPromotedWorkflows(): Promise<PromotedWorkflow[]> {
    return (await userWorkflows.listUserWorkflows())
      .filter((workflow) => workflow.pinned || (workflow.explicitlySaved && runCountOf(workflow) >= 2))
      .filter(({ recording }) => !sanitizeRecording(recording).requiresRerecord)
      .map((workflow) => promotedEntry(workflow, commandOf(workflow)))
      .sort(
        (a, b) =>
          Number(b.pinned) - Number(a.pinned) ||
          b.runCount - a.runCount ||
          (b.lastRunAt ?? '').localeCompare(a.lastRunAt ?? ''),
      );
  }

  return Object.freeze({
    ...userWorkflows,
    ...community,
    listWorkflowsByDomain,
    listPromotedWorkflows,

    getWorkflow: async (id: string) =>
      id.trim() ? findAnywhere((workflow) => workflow.id === id.trim()) : null,

    async getPublicWorkflow(given: string): Promise<PublicWorkflow | null> {
      const slug = given.trim().toLowerCase();
      if (!/^[a-z0-9]+(-[a-z0-9]+)*$/.test(slug)) return null;
      const workflow = (await loadSiteWorkflows(tools)).find((one) => publicWorkflowSlug(one) === slug);
      return workflow ? publicEntry(workflow) : null;
    },

    async findRecordedWorkflow(request: string): Promise<WorkflowDefinition | null> {
      const isMeant = sameWords(request);
      if (await areSeveralMeant(isMeant)) return null;
      const workflow = (await listStored()).find((one) => isMeant(one) && hasRecordedSteps(one));
      return workflow ? { ...workflow, recording: sanitizeRecording(workflow.recording) } : null;
    },

    async findComposedWorkflow(request: string): Promise<WorkflowDefinition | null> {
      const isMeant = sameWords(request);
      if (await areSeveralMeant(isMeant)) return null;
      return findAnywhere((workflow) => Boolean(workflow.steps?.length) && isMeant(workflow));
    },
  });
}

function sameWords(request: string): (workflow: WorkflowDefinition) => boolean {
  const words = normalizedWorkflowText(request);
  return ({ originalQuery, command, name }) =>
    words !== '' && [originalQuery, command, name].some((text) => normalizedWorkflowText(text) === words);
}

function groupByDomain(entries: readonly LibraryWorkflow[]): WorkflowGroup[] {
  const priority = (workflow?: LibraryWorkflow) => workflow?.priority ?? 0;
  const ordered = entries.toSorted((a, b) => priority(b) - priority(a) || a.name.localeCompare(b.name));
  return [...Map.groupBy(ordered, ({ domain }) => domain || 'local')]
    .map(([domain, workflows]) => ({ domain, workflows }))
    .sort((a, b) => priority(b.workflows[0]) - priority(a.workflows[0]) || a.domain.localeCompare(b.domain));
}

/** What is no name: JSON, a call, or the id of an action. */
const NO_NAME = /^[{[]|^[a-z][\w.-]* *\([^)]*\) *$|^[a-z][a-z0-9]*(_[a-z0-9]+)+$/i;

function workflowDisplayName({ originalQuery, name }: WorkflowDefinition, command: string): string {
  const own = [oneLine(name), oneLine(originalQuery)].find((text) => text && !NO_NAME.test(text));
  return titleFromCommand(own || command || 'Saved workflow');
}

function userEntry(workflow: WorkflowDefinition, command: string): LibraryWorkflow {
  return {
    id: workflow.id,
    name: workflowDisplayName(workflow, command),
    command,
    originalQuery: workflow.originalQuery || workflow.command,
    domain: workflow.domain,
    source: 'user',
    action: workflow.action || 'user_steps',
    risk: workflow.risk || 'navigation',
    authoring: workflow.authoring ?? null,
    instructions: workflow.instructions ?? null,
    inputs: workflow.inputs ?? null,
    steps: workflow.steps ?? null,
    recording: workflow.recording ?? null,
    communitySubmission: workflow.communitySubmission ?? null,
    apps: workflow.apps ?? [],
    schemaVersion: workflow.schemaVersion || 1,
    createdAt: workflow.createdAt,
    lastRunAt: workflow.lastRunAt ?? null,
    needsRerecord: sanitizeRecording(workflow.recording).requiresRerecord === true,
    runCount: runCountOf(workflow),
    pinned: Boolean(workflow.pinned),
    contextUrl: normalizeWorkflowContextUrl(workflow.contextUrl, workflow.domain),
    executionPreference: workflow.recording ? ['browser'] : (workflow.executionPreference ?? ['local']),
  };
}

function communityEntry(workflow: WorkflowDefinition): LibraryWorkflow {
  const { name = '', command = '', contextUrl, recording, domain } = workflow;
  return {
    ...workflow,
    name,
    command,
    source: 'community',
    contextUrl: normalizeWorkflowContextUrl(contextUrl || recording?.startUrl, domain),
    executionPreference: ['browser'],
  };
}

function promotedEntry(workflow: WorkflowDefinition, command: string): PromotedWorkflow {
  const { id, action, domain, recording } = workflow;
  // Meetings are read from the calendar's cache, for which no page has to open.
  const opensPage = !recording && action !== 'get_calendar_meetings';
  const home = domain && domain !== 'local' ? `https://${domain}/` : null;
  return {
    id,
    name: workflowDisplayName(workflow, command),
    command,
    originalQuery: workflow.originalQuery || null,
    action,
    domain,
    recorded: Boolean(recording),
    browserStartUrl: normalizeWorkflowContextUrl(sanitizeRecording(recording).startUrl, domain),
    contextUrl: opensPage ? (normalizeWorkflowContextUrl(workflow.contextUrl, domain) ?? home) : null,
    runCount: runCountOf(workflow),
    lastRunAt: workflow.lastRunAt ?? null,
    pinned: Boolean(workflow.pinned),
  };
}

function publicEntry(workflow: WorkflowDefinition): PublicWorkflow {
  return {
    id: workflow.id,
    ...publicWorkflowPresentation(workflow),
    description: workflow.description || 'Run this workflow with your own connected apps and permissions.',
    domain: workflow.domain || BRAND_NAME,
    category: workflow.category || 'Workflow',
    risk: workflow.risk || 'navigation',
    requiresConnectedDomains: workflow.requiresConnectedDomains ?? [],
    inputs: workflow.inputs ?? null,
    steps: workflow.steps ?? null,
    executionPreference: workflow.executionPreference ?? ['local'],
    source: 'default',
  };
}
