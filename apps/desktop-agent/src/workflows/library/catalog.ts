import { readdir, readFile } from 'node:fs/promises';
import { join } from 'node:path';

import { unlessMissing } from '#common/storage/unless-missing.ts';
import type { WorkflowCatalogEntry } from '#shared/catalog/workflow-catalog.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { LibraryWorkflow } from '#shared/workflows/definition.ts';
import type { ReleasePolicy } from '../../hosted/policy/release-policy.ts';
import type { RuntimeSettings } from '../../runtime/settings.ts';
import type { SkillsForWorkflows } from '../../skills/contract.ts';
import { gravestRisk, normalizeWorkflowInputSchema, normalizeWorkflowSteps } from './definitions.ts';

export interface CatalogTools extends Pick<RuntimeSettings, 'environment' | 'appRootDir'> {
  readonly releasePolicy: Pick<ReleasePolicy, 'isWorkflowEnabledForRelease'>;
  readonly skills: () => Pick<SkillsForWorkflows, 'loadSkillRegistry' | 'loadWorkflowCatalog'>;
}

/** The ready-made workflows whose skills are all there, and that this release offers. */
export async function loadSiteWorkflows(
  { environment, appRootDir, releasePolicy, skills }: CatalogTools,
  options?: { readonly staleWhileRevalidate?: boolean },
): Promise<LibraryWorkflow[]> {
  const entries =
    (await skills().loadWorkflowCatalog(options)) ??
    (environment === 'local' ? await readCatalogSources(appRootDir) : []);
  if (entries.length === 0) return [];
  const registry = new Map((await skills().loadSkillRegistry()).skills.map((skill) => [skill.id, skill]));
  return entries
    .map((entry) => catalogWorkflow(entry, registry))
    .filter(({ steps }) => steps.every(({ skillId }) => registry.has(skillId)))
    .filter((workflow) => releasePolicy.isWorkflowEnabledForRelease(workflow));
}

function catalogWorkflow(entry: WorkflowCatalogEntry, registry: ReadonlyMap<string, SkillManifest>) {
  const steps = normalizeWorkflowSteps(entry.steps).map((step) => ({
    ...step,
    risk: registry.get(step.skillId)?.risk ?? 'navigation',
  }));
  const [first, second] = steps;
  return {
    ...entry,
    action: entry.action || (first && !second ? registry.get(first.skillId)?.action : undefined),
    schemaVersion: 2,
    source: 'internal',
    risk: gravestRisk(entry.risk, ...steps.map(({ risk }) => risk)),
    command: (entry.command || entry.name).trim(),
    inputs: normalizeWorkflowInputSchema(entry.inputs),
    steps,
  } satisfies LibraryWorkflow;
}

/** For whoever writes workflows in a checkout without a service: a file for each. */
async function readCatalogSources(appRootDir: string): Promise<WorkflowCatalogEntry[]> {
  const folder = join(appRootDir, 'apps/backend/config/workflow-catalog');
  const names = (await unlessMissing(readdir(folder))) ?? [];
  const files = names.filter((name) => name.endsWith('.json')).sort();
  return Promise.all(files.map(async (name) => JSON.parse(await readFile(join(folder, name), 'utf8'))));
}
