/*
 * Installs signed skill packages into the profile and lists what is installed as skill manifests
 * or provider connections. Installing and listing go through the same envelope check, which covers
 * signature, runtime version, publisher and what the package may do. Listing also compares a
 * skill's files with the signed content, so a later edit on disk, a new key or a changed policy
 * can take a package off the lists. Failures are thrown on install but silently skipped in a
 * listing.
 */
import type { KeyObject } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { isSignedText, serviceKey } from '#common/service-signature.ts';
import { atomicWrite, atomicWriteJson } from '#common/storage/atomic-write.ts';
import { codedError } from '#shared/coded-error.ts';
import { executionPolicy } from '#shared/policy/execution-policy.ts';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { ProviderConnection } from '#shared/providers/connection.ts';
import { riskRank } from '#shared/risk-levels.ts';
import { agentSkillSlug } from '#shared/skills/agent-skill-slug.ts';
import type { InstalledPackage } from '#shared/skills/contract.ts';
import { runtimeIsCompatible } from '#shared/skills/runtime-version.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import type { SkillPackage, SkillPackageEnvelope } from '#shared/skills/skill-package.ts';
import { actionDefinition } from '../../planner/action-catalog.ts';
import { siteMcpConnectionId } from '../../providers/contract.ts';
import { byId, entriesOf, readAgentSkill, readJson } from './skill-folders.ts';
import { isInstalledSkillIdentity, minimumRiskForAction } from './skill-rules.ts';

export interface PackageTools {
  readonly rootDir: string;
  readonly env: EnvironmentVariables;
  readonly runtimeVersion: string;
}

/**
 * Error code by which a caller can tell that updating the desktop would help, unlike with a bad
 * package.
 */
export const DESKTOP_UPDATE_REQUIRED = 'desktop_update_required';

export type SkillPackages = ReturnType<typeof createSkillPackages>;

/** The signed packages that the profile has installed. Each is verified anew whenever they are listed. */
export function createSkillPackages({ rootDir, env, runtimeVersion }: PackageTools) {
  const packagesFolder = join(rootDir, 'data', 'installed-skill-packages');

  async function trustedEnvelope(value: unknown): Promise<SkillPackageEnvelope> {
    const format = await import('#shared/skills/skill-package.ts');
    const envelope = format.validateSkillPackageEnvelope(value);
    const { package: content, signature } = envelope;
    // The signature is checked over the canonical text of the content, before any of its claims
    // about version, publisher or kind are relied on.
    if (!isSignedText(format.canonicalSkillPackage(content), signature.value, verificationKey(env))) {
      throw new Error('Skill package signature is invalid.');
    }
    if (!runtimeIsCompatible(runtimeVersion, content.runtimeCompatibility.min)) {
      throw codedError(DESKTOP_UPDATE_REQUIRED, 'This skill requires a newer desktop version.');
    }
    if (content.publisher !== 'orvanta') throw new Error('Skill package publisher is not trusted.');
    // The two kinds have different gates: a manifest must stay within the desktop's action rules,
    // and any other kind depends on the execution policy.
    if (content.kind === 'skill_manifest') requireDownloadable(content.manifest);
    else if (!executionPolicy.allowReviewedCatalogProviders) {
      throw new Error('Reviewed catalog providers are disabled by the execution policy.');
    }
    return envelope;
  }

  /** Throws unless the folder holds just what was signed. */
  async function readInstalled(folder: string): Promise<SkillPackage> {
    const { package: content } = await trustedEnvelope(await readJson(join(folder, 'package.json')));
    // Other kinds consist of package.json alone, so there are no further files to compare.
    if (content.kind !== 'skill_manifest') return content;
    // What was read from the document is set aside, as the signed manifest is compared without it.
    // The document itself must match character for character.
    const { agentSkill: _, ...manifest } = await readAgentSkill(folder);
    const document = await readFile(join(folder, 'SKILL.md'), 'utf8');
    if (document === content.agentSkill.document && isDeepStrictEqual(manifest, content.manifest))
      return content;
    throw new Error('Installed Agent Skill files do not match the signed package.');
  }

  async function listInstalled(): Promise<SkillPackage[]> {
    const folders = (await entriesOf(packagesFolder)).filter((entry) => entry.isDirectory());
    // A folder that fails becomes an empty list, which flat() removes, so one damaged package
    // doesn't hide the others. With no verification key, every folder fails and the listing is
    // empty.
    const read = folders.map(({ name }) => readInstalled(join(packagesFolder, name)).catch(() => []));
    return (await Promise.all(read)).flat();
  }

  return Object.freeze({
    async installDownloadedSkillPackage(value: unknown): Promise<InstalledPackage> {
      const envelope = await trustedEnvelope(value);
      const { package: content } = envelope;
      const { id, version, kind, name } = content;
      // Skills use the slug as their folder name, to agree with the document inside. The version
      // is not part of the name, so a newer package replaces the older one.
      const folder = join(packagesFolder, kind === 'skill_manifest' ? agentSkillSlug(id) : id);
      if (content.kind === 'skill_manifest') {
        await atomicWriteJson(join(folder, 'orvanta.json'), content.manifest);
        await atomicWrite(join(folder, 'SKILL.md'), content.agentSkill.document);
      }
      // Written last, because listing starts from this file. If a first install breaks off before
      // it, the folder is not listed. If an update does, the old envelope no longer matches the
      // changed files and is refused.
      await atomicWriteJson(join(folder, 'package.json'), envelope);
      return { id, version, kind, name };
    },

    loadDownloadedSkillManifests: async (): Promise<SkillManifest[]> =>
      (await listInstalled())
        .flatMap(({ kind, manifest }) =>
          kind === 'skill_manifest' ? { ...manifest, source: 'catalog' } : [],
        )
        .sort(byId),

    listDownloadedProviderConnections: async (): Promise<ProviderConnection[]> =>
      (await listInstalled()).flatMap(providerConnection).sort(byId),
  });
}

function verificationKey(env: EnvironmentVariables): KeyObject {
  // A key of blanks alone trims to nothing and is reported as not configured, apart from one that
  // can't be parsed.
  const publicKey = env.ORVAN_CONFIG_SIGNING_PUBLIC_KEY?.trim();
  if (!publicKey) throw new Error('Skill package verification key is not configured.');
  try {
    return serviceKey(publicKey);
  } catch {
    throw new Error('Skill package verification key is invalid.');
  }
}

/** Refuses a package that would widen what the desktop does. It may only teach the browser something. */
function requireDownloadable({ id, action, risk }: SkillManifest): void {
  if (isInstalledSkillIdentity(id)) throw new Error('A downloaded package cannot replace a bundled skill.');
  // An action that the catalog doesn't know has no executor, so it is refused here too, with the
  // code that asks for an update.
  if (actionDefinition(action)?.executor !== 'browser') {
    throw codedError(DESKTOP_UPDATE_REQUIRED, 'This skill requires a desktop executor update.');
  }
  const minimum = minimumRiskForAction(action);
  // A manifest may state the action's minimum risk or a higher one, never a lower. An action
  // without a minimum is refused, since there is nothing to measure against.
  if (!minimum || riskRank(risk) < riskRank(minimum)) {
    throw new Error('Downloaded skill risk cannot weaken the desktop action policy.');
  }
}

/**
 * Returns a list so that flatMap can drop the packages that are no remote MCP provider.
 */
function providerConnection({ kind, manifest, id, version }: SkillPackage): ProviderConnection[] {
  if (kind !== 'remote_mcp') return [];
  // The id is derived from the endpoint. It and the fields after the spread are set last, so a
  // manifest can't supply its own source or package id.
  const connectionId = siteMcpConnectionId(manifest.endpoint);
  return [
    {
      ...manifest,
      connectionId,
      source: 'downloaded_orvan_reviewed',
      packageId: id,
      packageVersion: version,
    },
  ];
}
