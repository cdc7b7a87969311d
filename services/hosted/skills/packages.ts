/*
 * Wraps a manifest in the data that a package needs around it, and keeps the manifest itself whole
 * inside. `reviewedPackages` is built this way once, when the module loads.
 */
import type { JsonRecord } from '#shared/checks.ts';
import { SKILL_PACKAGE_SCHEMA_VERSION } from '#shared/skills/package-values.ts';
import { createAgentSkillDocument } from '#shared/skills/write-agent-skill-document.ts';
import type { ActionName } from '#shared/turns/action-names.ts';

/** A package of ours, ready to be signed. A manifest with an endpoint is that of a tool server. */
export function packageOf(manifest: JsonRecord) {
  const { id, name, label, action, provider, endpoint } = manifest;
  // A tool server is found by its id and label and names no actions. A skill is found by its
  // action and, if it has one, its provider: the page reader below gives ['read_page_content'] and
  // no providers.
  const content = endpoint
    ? { kind: 'remote_mcp', discovery: { actions: [], providers: [id], aliases: [label] } }
    : {
        kind: 'skill_manifest',
        discovery: { actions: [action], providers: provider ? [provider] : [], aliases: [] },
        agentSkill: { document: createAgentSkillDocument(manifest) },
      };
  return {
    schemaVersion: SKILL_PACKAGE_SCHEMA_VERSION,
    id,
    version: 1,
    name: name ?? label,
    publisher: 'orvanta',
    publishedAt: '2026-01-01T00:00:00.000Z',
    runtimeCompatibility: { min: 'desktop-0.1.0' },
    ...content,
    manifest,
  };
}

/**
 * `packageOf` accepts any record, so `satisfies` is what checks the action's name here.
 */
export const reviewedPackages = [
  packageOf({
    id: 'orvan.page.read',
    name: 'Read the open page',
    notes: 'Gives the text of a page that is open, for later steps to work with.',
    action: 'read_page_content' satisfies ActionName,
    risk: 'read_only',
    composerVisible: false,
    executionPreference: ['browser'],
    inputSchema: { type: 'object', properties: { url: { type: 'string', title: 'Page' } } },
    outputSchema: { type: 'object', properties: { title: { type: 'string' }, content: { type: 'string' } } },
  }),
];
