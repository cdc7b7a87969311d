import { canonicalJson, sortedNames } from '../canonical-json.ts';
import { isFilledText, isOneOf, isRecord, type JsonRecord, matches, membersOf } from '../checks.ts';
import { deepFreeze } from '../deep-freeze.ts';
import {
  isTooLargeDocument,
  MANIFEST_FILE,
  MANIFEST_KEY,
  parseAgentSkillDocument,
} from './agent-skill-document.ts';
import { agentSkillSlug } from './agent-skill-slug.ts';
import {
  boundedText,
  boundedTexts,
  identifier,
  identifiers,
  positiveInteger,
  SKILL_PACKAGE_SCHEMA_VERSION,
  utcTimestamp,
} from './package-values.ts';
import { type RemoteMcpManifest, validateRemoteMcpManifest } from './remote-mcp-manifest.ts';
import { runtimeVersion } from './runtime-version.ts';
import { type SkillManifest, validateSkillManifest } from './skill-manifest.ts';

export const SKILL_PACKAGE_KINDS = Object.freeze(['skill_manifest', 'remote_mcp'] as const);

export interface SkillPackageEnvelope {
  readonly schemaVersion: typeof SKILL_PACKAGE_SCHEMA_VERSION;
  readonly package: SkillPackage;
  /** Over the canonical text of the package. */
  readonly signature: { readonly algorithm: 'Ed25519'; readonly value: string };
}

export type SkillPackage = PackageDescription & (SkillContent | RemoteMcpContent);

interface SkillContent {
  readonly kind: 'skill_manifest';
  readonly manifest: SkillManifest;
  /** The whole text of its SKILL.md. */
  readonly agentSkill: { readonly document: string };
}

interface RemoteMcpContent {
  readonly kind: 'remote_mcp';
  readonly manifest: RemoteMcpManifest;
}

interface PackageDescription {
  readonly schemaVersion: typeof SKILL_PACKAGE_SCHEMA_VERSION;
  readonly id: string;
  readonly version: number;
  readonly name: string;
  readonly publisher: string;
  readonly publishedAt: string;
  readonly runtimeCompatibility: { readonly min: string };
  readonly discovery: PackageDiscovery;
}

/** Under what a package can be found. */
export interface PackageDiscovery {
  readonly actions: readonly string[];
  readonly providers: readonly string[];
  readonly aliases: readonly string[];
}

/** An immutable copy of the package and its signature, which is still to be verified. */
export function validateSkillPackageEnvelope(value: unknown): SkillPackageEnvelope {
  if (!isRecord(value) || value.schemaVersion !== SKILL_PACKAGE_SCHEMA_VERSION) {
    throw new Error('Skill package envelope is invalid.');
  }
  const skillPackage = validateSkillPackage(value.package);
  const { algorithm, value: signature } = membersOf(value.signature);
  if (algorithm !== 'Ed25519' || !matches(signature, /^[a-z0-9+/]{32,}={0,2}$/i)) {
    throw new Error('Skill package signature is invalid.');
  }
  return deepFreeze({
    schemaVersion: SKILL_PACKAGE_SCHEMA_VERSION,
    package: skillPackage,
    signature: { algorithm, value: signature },
  });
}

/** The text that a package's signature covers: that of the normalised package, not of what was sent. */
export function canonicalSkillPackage(value: unknown): string {
  return canonicalJson(validateSkillPackage(value), sortedNames);
}

/** An immutable, normalised copy; throws the first fault it finds. */
export function validateSkillPackage(value: unknown): SkillPackage {
  if (!isRecord(value) || value.schemaVersion !== SKILL_PACKAGE_SCHEMA_VERSION) {
    throw new Error('Skill package schema version is unsupported.');
  }
  const description = {
    schemaVersion: SKILL_PACKAGE_SCHEMA_VERSION,
    id: identifier(value.id, 'Skill package id'),
    version: positiveInteger(value.version, 'Skill package version'),
    kind: packageKind(value.kind),
    name: boundedText(value.name, 160, 'Skill package name'),
    publisher: identifier(value.publisher, 'Skill package publisher'),
    publishedAt: utcTimestamp(value.publishedAt, 'Skill package publishedAt'),
    runtimeCompatibility: { min: runtimeVersion(membersOf(value.runtimeCompatibility).min) },
    discovery: validateDiscovery(value.discovery),
  } as const;
  const content =
    description.kind === 'skill_manifest' ? skillContent(value, description.id) : remoteMcpContent(value);
  return deepFreeze({ ...description, ...content });
}

function packageKind(value: unknown): SkillPackage['kind'] {
  if (!isOneOf(value, SKILL_PACKAGE_KINDS)) throw new Error('Skill package kind is unsupported.');
  return value;
}

function validateDiscovery(value: unknown): PackageDiscovery {
  if (!isRecord(value)) throw new Error('Skill package discovery metadata is required.');
  const actions = identifiers(value.actions, 12, 'discovery action');
  const providers = identifiers(value.providers, 12, 'discovery provider');
  const aliases = boundedTexts(value.aliases, 40, 120, 'discovery alias');
  if (actions.length + providers.length + aliases.length === 0) {
    throw new Error('Skill package must declare discovery metadata.');
  }
  return { actions, providers, aliases };
}

function skillContent(value: JsonRecord, packageId: string): SkillContent {
  const manifest = validateSkillManifest(value.manifest);
  if (manifest.id !== packageId) {
    throw new Error('Skill package id must match its skill manifest id.');
  }
  const { document } = membersOf(value.agentSkill);
  requireSkillDocument(document, packageId);
  return { kind: 'skill_manifest', manifest, agentSkill: { document } };
}

function remoteMcpContent(value: JsonRecord): RemoteMcpContent {
  const manifest = validateRemoteMcpManifest(value.manifest);
  if (value.agentSkill !== undefined) {
    throw new Error('Remote MCP packages cannot contain an Agent Skill document.');
  }
  return { kind: 'remote_mcp', manifest };
}

function requireSkillDocument(document: unknown, packageId: string): asserts document is string {
  if (!isFilledText(document)) throw new Error('Agent Skill document is required.');
  if (isTooLargeDocument(document)) throw new Error('Agent Skill document is too large.');
  const { metadata } = parseAgentSkillDocument(document, {
    file: `${packageId}/SKILL.md`,
    directoryName: agentSkillSlug(packageId),
  });
  if (metadata[MANIFEST_KEY] !== MANIFEST_FILE) {
    throw new Error(`Agent Skill must reference ${MANIFEST_FILE} through metadata.${MANIFEST_KEY}.`);
  }
}
