// Holds the project to the rules of `import-rules.ts`, `name-rules.ts`, `method-rules.ts`, `spread-rules.ts`,
// `uncalled-rules.ts` and `kept-names.ts`.
import { globSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';

import { supportedHostedSkill } from '../apps/desktop-agent/src/skills/registry/skill-rules.ts';
import { nativeSkills } from '../services/hosted/skills/skills.ts';
import { validateSkillManifest } from '../shared/skills/skill-manifest.ts';
import { findForgotten, findImportFaults } from './import-rules.ts';
import { findRenamedStores } from './kept-names.ts';
import { findMethodFaults } from './method-rules.ts';
import { findUnknownNames } from './name-rules.ts';
import { findUnknownMembers } from './spread-rules.ts';
import { findUncalled } from './uncalled-rules.ts';

const root = join(import.meta.dirname, '..');
const read = (file: string) => readFileSync(join(root, file), 'utf8');

const files = globSync(
  ['*.ts', '{apps,shared,services,scripts,tests,legal}/**/*.{ts,tsx,mjs,json,css,html}'],
  {
    cwd: root,
    exclude: ['**/dist/**', '**/dist.*/**', '**/node_modules/**'],
  },
);
const sources = new Map(files.sort().map((file) => [file.replaceAll(sep, '/'), read(file)]));
const { imports: aliases, version } = JSON.parse(read('package.json'));
const refusedSkills = nativeSkills.filter(
  (skill) => !supportedHostedSkill(validateSkillManifest(skill), `desktop-${version}`),
);
const faults = [
  ...findImportFaults(sources, aliases),
  ...findForgotten(sources, aliases),
  ...findUnknownNames(sources),
  ...findMethodFaults(sources, aliases),
  ...findRenamedStores(sources),
  ...findUncalled(sources, read('ARCHITECTURE.md')),
  ...findUnknownMembers(join(root, 'tsconfig.json')),
  ...refusedSkills.map(({ id }) => `The skill "${id}" is not as skill-execution-contracts.json has it.`),
];
for (const fault of faults) console.error(fault);
process.exitCode = faults.length > 0 ? 1 : 0;
