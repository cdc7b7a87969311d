// Skills that the user installed from a folder or a file of this machine.
import { cp, stat } from 'node:fs/promises';
import { dirname, join, resolve } from 'node:path';

import { atomicWrite, atomicWriteJson } from '#common/storage/atomic-write.ts';
import { unlessMissing } from '#common/storage/unless-missing.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import { agentSkillSlug } from '#shared/skills/agent-skill-slug.ts';
import type { SkillManifest } from '#shared/skills/skill-manifest.ts';
import { entriesOf, readAgentSkill, readJson } from './skill-folders.ts';
import { validateLocalManifest } from './skill-rules.ts';

const localFolder = (rootDir: string) => join(rootDir, 'data', 'local-skills');

/**
 * The skills in a profile's folders. One without a manifest is skipped. One that is invalid fails them all, so that its
 * author hears of it.
 */
export async function loadLocalSkills(rootDir: string): Promise<SkillManifest[]> {
  const skills: SkillManifest[] = [];
  for (const entry of await entriesOf(localFolder(rootDir))) {
    // Only folders and JSON files can hold a skill, so anything else lying here is passed over.
    if (!entry.isDirectory() && !(entry.isFile() && entry.name.endsWith('.json'))) continue;
    const found = await unlessMissing(readSkill(join(localFolder(rootDir), entry.name), entry.isDirectory()));
    if (found) skills.push({ ...found.skill, source: 'local' });
  }
  return skills;
}

/** Reads an Agent Skill folder, a folder with a `skill.json`, or a manifest by itself. */
async function readSkill(path: string, isFolder: boolean) {
  // A folder's Agent Skill document comes first, and skill.json is tried only when that is
  // missing. A document that is present but broken still throws.
  const documented = isFolder ? await unlessMissing(readAgentSkill(path)) : null;
  const file = documented?.agentSkill.documentPath ?? (isFolder ? join(path, 'skill.json') : path);
  const skill = validateLocalManifest(documented ?? (await readJson(file)), file);
  return { skill, file, documentName: documented?.agentSkill.name };
}

/**
 * Reads and validates the source before it writes anything, so an invalid skill leaves the
 * profile's folder as it was.
 */
export async function installLocalSkill(rootDir: string, sourcePath: unknown) {
  const given = textOf(sourcePath).trim();
  if (!given) throw new Error('Skill source path is required.');
  const source = resolve(given);
  // Any failure of stat, including a denied one, is reported as a path that was not found.
  const kind = await stat(source).catch(() => null);
  if (!kind) throw new Error('Skill source path was not found.');
  const { skill, file, documentName } = await readSkill(source, kind.isDirectory());
  // For a manifest given as a single file, this looks for a fixtures folder beside it.
  const fixtures = await readSkillFixtures(dirname(file));

  // A documented skill keeps its own name, since the folder of an Agent Skill must be called what
  // its document says.
  const name = documentName ?? agentSkillSlug(skill.id);
  const installDir = join(localFolder(rootDir), name);
  // Skipped for a skill that already lies in its place, as a folder can't be copied onto itself. A
  // single manifest needs no copy, because it is written out below.
  if (kind.isDirectory() && source !== installDir) await cp(source, installDir, { recursive: true });
  // Gives a plain manifest a document of its own, so that later loads read it as an Agent Skill.
  if (!documentName) {
    const { createAgentSkillDocument } = await import('#shared/skills/write-agent-skill-document.ts');
    await atomicWriteJson(join(installDir, 'orvanta.json'), skill);
    await atomicWrite(join(installDir, 'SKILL.md'), createAgentSkillDocument(skill, { name }));
  }
  if (fixtures.length > 0) await atomicWriteJson(join(installDir, 'fixtures.summary.json'), { fixtures });
  return { skill, installedAt: new Date().toISOString(), installDir, fixtures };
}

async function readSkillFixtures(skillDir: string) {
  const folder = join(skillDir, 'fixtures');
  const files = (await entriesOf(folder)).map(({ name }) => name).filter((name) => name.endsWith('.json'));
  return Promise.all(
    files.map(async (file) => {
      const fixture = membersOf(await readJson(join(folder, file)));
      // Absent fields become null, because JSON would drop undefined ones from the summary.
      const { command = null, expectedAction = null, expectedRoute = null } = fixture;
      return { file, command, expectedAction, expectedRoute };
    }),
  );
}
