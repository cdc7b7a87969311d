// Holds the project to the rules of `import-rules.ts`, `name-rules.ts` and `kept-names.ts`.
import { globSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';

import { findForgotten, findImportFaults } from './import-rules.ts';
import { findRenamedStores } from './kept-names.ts';
import { findUnknownNames } from './name-rules.ts';

const root = join(import.meta.dirname, '..');
const read = (file: string) => readFileSync(join(root, file), 'utf8');

const files = globSync(['*.ts', '{apps,shared,services,scripts,tests,legal}/**/*.{ts,tsx,json,css,html}'], {
  cwd: root,
  exclude: ['**/dist/**', '**/dist.*/**', '**/node_modules/**'],
});
const sources = new Map(files.sort().map((file) => [file.replaceAll(sep, '/'), read(file)]));
const aliases = JSON.parse(read('package.json')).imports;
const faults = [
  ...findImportFaults(sources, aliases),
  ...findForgotten(sources, aliases),
  ...findUnknownNames(sources),
  ...findRenamedStores(sources),
];
for (const fault of faults) console.error(fault);
process.exitCode = faults.length > 0 ? 1 : 0;
