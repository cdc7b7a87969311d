// Makes the packages that people install, in `dist/package/`.
import { join, relative } from 'node:path';

import { buildPackage } from './package/build-package.ts';

const root = join(import.meta.dirname, '..');
const { deb, tarball, tree } = await buildPackage({ out: join(root, 'dist/package') });
for (const made of [deb, tarball, join(tree, 'orvanta')]) console.log(`[Orvanta] ${relative(root, made)}`);
