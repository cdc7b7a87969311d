// Holds the project to the rules of `import-rules.ts`.
import { globSync, readFileSync } from 'node:fs';
import { join, sep } from 'node:path';

import { findImportFaults } from './import-rules.ts';

const root = join(import.meta.dirname, '..');
const read = (file: string) => readFileSync(join(root, file), 'utf8');

const files = globSync('{apps,shared,services,scripts,tests,legal}/**/*.{ts,tsx}', { cwd: root }).sort();
const sources = new Map(files.map((file) => [file.replaceAll(sep, '/'), read(file)]));
const faults = findImportFaults(sources, JSON.parse(read('package.json')).imports);
for (const fault of faults) console.error(fault);
process.exitCode = faults.length > 0 ? 1 : 0;
