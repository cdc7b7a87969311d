import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { CredentialAccess } from '../../hosted/credentials/credential-access.ts';
import type { LabelForService } from '../../hosted/policy/service-label.ts';
import { credentialServiceOf, type ResolveSkillRoute, type SkillRouteResolution } from './skill-route.ts';

type Route = SkillRouteResolution['route'];
type CredentialStatus = SkillRouteResolution['credentialStatus'];

/** What the user can do with one provider, and what is missing for more. */
export interface IntegrationStatus {
  readonly provider: string;
  readonly label: string;
  readonly connected: boolean;
  /** The best one. */
  readonly route: Route;
  readonly skills: readonly SkillStatus[];
  readonly domains: readonly string[];
  readonly credentialService: string | null;
  readonly browserFallbackAvailable: boolean;
  readonly requiresSetup: boolean;
  readonly credentialStatus?: CredentialStatus;
}

interface SkillStatus extends Pick<SkillManifest, 'id' | 'name' | 'action'> {
  readonly route: Route;
  readonly credentialStatus: CredentialStatus;
  readonly message: string;
}

/** A service that the application knows, whether or not it has a skill. */
export interface ActiveIntegration {
  readonly provider: string;
  readonly label: string;
  readonly domains: readonly string[];
  readonly credentialService?: string | null;
  readonly browserFallbackAvailable?: boolean;
}

export interface IntegrationStatusTools {
  readonly loadSkills: () => Promise<readonly SkillManifest[]>;
  readonly activeIntegrations: () => readonly ActiveIntegration[];
  readonly resolveSkillRoute: ResolveSkillRoute;
  readonly credentials: Pick<CredentialAccess, 'hasCredential' | 'getCredentialHealth'>;
  readonly labelForService: LabelForService;
}

const RANK: Readonly<Record<Route, number>> = {
  mcp: 5,
  api: 4,
  browser: 3,
  setup_required: 2,
  unsupported: 0,
};

/** A row for each provider. No secret is read for it. */
export async function listIntegrationStatus(tools: IntegrationStatusTools): Promise<IntegrationStatus[]> {
  const rows = new Map<string, IntegrationStatus>();
  for (const skill of await tools.loadSkills()) {
    const provider = skill.provider || 'browser';
    const resolution = await tools.resolveSkillRoute(skill, { readCredentials: false });
    const row = rows.get(provider) ?? emptyRow(provider, tools.labelForService(provider), skill);
    rows.set(provider, withSkill(row, skill, resolution));
  }
  for (const integration of tools.activeIntegrations()) {
    if (rows.has(integration.provider)) continue;
    rows.set(integration.provider, await integrationRow(integration, tools.credentials));
  }
  return [...rows.values()].sort((one, other) => one.label.localeCompare(other.label));
}

function emptyRow(provider: string, label: string, skill: SkillManifest): IntegrationStatus {
  return {
    provider,
    label,
    connected: false,
    route: 'unsupported',
    skills: [],
    domains: [],
    credentialService: credentialServiceOf(skill),
    browserFallbackAvailable: false,
    requiresSetup: false,
  };
}

function withSkill(
  row: IntegrationStatus,
  { id, name, action, domains }: SkillManifest,
  resolution: SkillRouteResolution,
): IntegrationStatus {
  const { route, credentialStatus, message } = resolution;
  return {
    ...row,
    connected: row.connected || route === 'api' || route === 'browser',
    route: RANK[route] > RANK[row.route] ? route : row.route,
    skills: [...row.skills, { id, name, action, route, credentialStatus, message }],
    domains: [...new Set([...row.domains, ...domains])],
    credentialService: row.credentialService || resolution.credentialService || null,
    browserFallbackAvailable: row.browserFallbackAvailable || resolution.browserFallbackAvailable === true,
    requiresSetup: row.requiresSetup || resolution.requiresSetup === true,
  };
}

async function integrationRow(
  integration: ActiveIntegration,
  credentials: IntegrationStatusTools['credentials'],
): Promise<IntegrationStatus> {
  const { provider, label, domains, credentialService = null } = integration;
  const { browserFallbackAvailable = false } = integration;
  const isPresent = credentialService !== null && (await credentials.hasCredential(credentialService));
  const isUsable = isPresent || browserFallbackAvailable;
  return {
    provider,
    label,
    connected: isUsable,
    route: isPresent ? 'api' : browserFallbackAvailable ? 'browser' : 'setup_required',
    skills: [],
    domains,
    credentialService,
    credentialStatus: isPresent ? 'configured' : missingStatus(credentialService, credentials),
    browserFallbackAvailable,
    requiresSetup: !isUsable,
  };
}

function missingStatus(
  service: string | null,
  { getCredentialHealth }: IntegrationStatusTools['credentials'],
): CredentialStatus {
  if (!service) return 'not_required';
  return getCredentialHealth(service) === 'reconnect_required' ? 'reconnect_required' : 'missing';
}
