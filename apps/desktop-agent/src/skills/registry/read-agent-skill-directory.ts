import { readFile } from 'node:fs/promises';
import { basename, join } from 'node:path';

import type { JsonRecord } from '#shared/checks.ts';
import {
  type AgentSkillDocument,
  MANIFEST_KEY,
  parseAgentSkillDocument,
} from '#shared/skills/agent-skill-document.ts';

/** The fields of the skill's manifest, as they stand in its file, and what its document says. */
export type AgentSkillDirectory = JsonRecord & { readonly agentSkill: InstalledAgentSkill };

export interface InstalledAgentSkill extends Omit<AgentSkillDocument, 'body'> {
  readonly instructions: string;
  readonly documentPath: string;
}

/** Reads a folder with a SKILL.md. The error for a missing file is passed on: such a folder holds another kind of skill. */
export async function readAgentSkillDirectory(skillDir: string): Promise<AgentSkillDirectory> {
  const documentPath = join(skillDir, 'SKILL.md');
  const { body, ...document } = parseAgentSkillDocument(await readFile(documentPath, 'utf8'), {
    file: documentPath,
    directoryName: basename(skillDir),
  });
  const manifestFile = manifestFileOf(document, documentPath);
  const manifest: JsonRecord = JSON.parse(await readFile(join(skillDir, manifestFile), 'utf8'));
  return { ...manifest, agentSkill: { ...document, instructions: body, documentPath } };
}

function manifestFileOf({ metadata }: Pick<AgentSkillDocument, 'metadata'>, documentPath: string): string {
  const file = metadata[MANIFEST_KEY];
  if (!file) throw new Error(`Agent Skill ${documentPath} does not declare metadata.${MANIFEST_KEY}.`);
  if (file !== basename(file) || !file.endsWith('.json')) {
    throw new Error(`Agent Skill ${documentPath} has an invalid ${MANIFEST_KEY} path.`);
  }
  return file;
}
