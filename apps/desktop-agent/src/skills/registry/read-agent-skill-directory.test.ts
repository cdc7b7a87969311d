/*
 * Writes small skill folders into a temporary directory and checks what the Agent Skill reader
 * makes of them. One test follows a generated document through to the full result, and the others
 * pin down the errors for a wrong name, a bad manifest path and a folder that isn't there.
 */
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

import { afterAll, beforeAll, expect, test } from 'vitest';

import { createAgentSkillDocument } from '#shared/skills/write-agent-skill-document.ts';
import { readAgentSkillDirectory } from './read-agent-skill-directory.ts';

let root: string;
beforeAll(async () => {
  root = await mkdtemp(join(tmpdir(), 'skills-'));
});
afterAll(() => rm(root, { recursive: true }));

/**
 * The agentSkill value is a decoy: the reader must overwrite it with what it takes from the
 * document.
 */
const manifest = { id: 'mail.send', name: 'Send mail', action: 'send_email', agentSkill: 'replaced' };

async function skillFolder(name: string, document: string): Promise<string> {
  const folder = join(root, name);
  // Fails if the folder exists, so each test needs a name of its own under the shared root.
  await mkdir(folder);
  await writeFile(join(folder, 'SKILL.md'), document);
  await writeFile(join(folder, 'orvanta.json'), JSON.stringify(manifest));
  return folder;
}

test('reads the manifest together with what the document says', async () => {
  const folder = await skillFolder('mail-send', createAgentSkillDocument(manifest));
  expect(await readAgentSkillDirectory(folder)).toEqual({
    ...manifest,
    agentSkill: {
      name: 'mail-send',
      description: 'Send mail. Use for the matching Orvanta action.',
      license: 'Apache-2.0',
      compatibility: 'Requires Orvanta with the matching reviewed execution capability.',
      metadata: { author: 'orvanta', version: '1', 'orvanta.manifest': 'orvanta.json' },
      allowedTools: null,
      instructions: '# Send mail\n\nSend mail. Use for the matching Orvanta action.',
      documentPath: join(folder, 'SKILL.md'),
    },
  });
});

test.each([
  ['other-name', 'orvanta.json', 'SKILL.md name must match its parent directory.'],
  ['outside', '../orvanta.json', 'SKILL.md has an invalid orvanta.manifest path.'],
  ['no-json', 'orvanta.txt', 'SKILL.md has an invalid orvanta.manifest path.'],
  ['unnamed', '""', 'SKILL.md does not declare metadata.orvanta.manifest.'],
])('refuses the folder %s', async (name, manifestFile, message) => {
  // Only the first case has a mismatched name. The others match their folder, so that the check of
  // the manifest path is what refuses them.
  const ownName = name === 'other-name' ? 'another' : name;
  // For the last case the line reads orvanta.manifest: "", which YAML takes as an empty string,
  // and that counts as not declared.
  const document = `---\nname: ${ownName}\ndescription: x\nmetadata:\n  orvanta.manifest: ${manifestFile}\n---\n`;
  await expect(readAgentSkillDirectory(await skillFolder(name, document))).rejects.toThrow(message);
});

test('lets callers tell a folder without a document from a broken one', async () => {
  // The file system's own code must come through unwrapped, as a caller can't tell the two cases
  // apart without it.
  await expect(readAgentSkillDirectory(join(root, 'nowhere'))).rejects.toMatchObject({ code: 'ENOENT' });
});
