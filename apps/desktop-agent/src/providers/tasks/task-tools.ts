/*
 * Types alone, with nothing that runs: they fix the dependencies that a task in a connected app is
 * handed. `Pick` narrows the wider interfaces to the members named here, so a caller or a test has
 * to supply no more than those. The neighbours at the end come as functions, so that nothing of
 * them is needed until a task calls for it.
 */
import type { JsonRecord } from '#shared/checks.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { HostedAI } from '../../hosted/ai/hosted-ai.ts';
import type { ProductPolicy } from '../../hosted/policy/product-policy.ts';
import type { ExecutionRouting } from '../../planner/execution-routing.ts';
import type { ApiPrograms, ContentPublishing, GoogleProviderAccess, JiraProjects } from '../neighbours.ts';
import type { Providers, ProviderToolClient } from '../types.ts';

/** What a task in a connected app works with. */
export interface ProviderTaskTools
  extends Pick<Providers, 'directory' | 'runNativeIntegration'>,
    Pick<ExecutionRouting, 'requireRoutingPolicy'> {
  readonly rootDir: string;
  readonly env: EnvironmentVariables;
  readonly productPolicy: ProductPolicy;
  readonly ai: Pick<
    HostedAI,
    | 'selectProviderToolWithAI'
    | 'selectProviderToolStepWithAI'
    | 'verifyTaskEvidenceWithAI'
    | 'summarizeCompletedExecution'
  >;
  readonly client: Pick<
    ProviderToolClient,
    'listProviderTools' | 'callProviderTool' | 'prepareProviderToolAuthorization'
  >;
  readonly sites: Pick<Providers['sites'], 'status' | 'continueAuthorization'>;
  readonly apis: Pick<Providers['apis'], 'findGenericApiConnection'>;
  readonly guidance: Pick<Providers['guidance'], 'lookupServiceAccessGuidance'>;
  /**
   * Takes the work as a function, not as a promise already under way, so the implementation
   * decides when it starts. What `run` resolves to keeps its type.
   */
  readonly billConnectedTask: <Result>(run: () => Promise<Result>) => Promise<Result>;
  readonly labelForService: (service: string) => string;
  readonly readJiraCredential: () => Promise<JsonRecord | null>;
  /**
   * Await the answer before testing it: it may be a promise, and a promise is truthy even when it
   * resolves to false.
   */
  readonly googleWorkspaceApisDisabled: () => boolean | Promise<boolean>;
  readonly google: () => Pick<GoogleProviderAccess, 'isGoogleWorkspaceMcpConnection'>;
  readonly programs: () => ApiPrograms;
  readonly jira: () => JiraProjects;
  readonly publishing: () => ContentPublishing;
}
