import type { Dirent } from 'node:fs';
import { readdir, readFile } from 'node:fs/promises';

import { unlessMissing } from '#common/storage/unless-missing.ts';
import type { AgentSkillDirectory } from './read-agent-skill-directory.ts';

/** What a folder holds, by name; nothing when it is not there. */
export async function entriesOf(folder: string): Promise<Dirent[]> {
  const entries = (await unlessMissing(readdir(folder, { withFileTypes: true }))) ?? [];
  return entries.sort((one, other) => one.name.localeCompare(other.name));
}

export async function readJson(file: string): Promise<unknown> {
  return JSON.parse(await readFile(file, 'utf8'));
}

/** Reads the SKILL.md in a folder. Most profiles have no such folder, and never load the YAML reader that it takes. */
export async function readAgentSkill(folder: string): Promise<AgentSkillDirectory> {
  return (await import('./read-agent-skill-directory.ts')).readAgentSkillDirectory(folder);
}

export const byId = (one: { readonly id: string }, other: { readonly id: string }) =>
  one.id.localeCompare(other.id);
