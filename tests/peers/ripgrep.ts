import { join } from 'node:path';

import { findPeer, npmPeer } from './peer.ts';

const name = `@vscode/ripgrep-${process.platform}-${process.arch}`;
const installed = await findPeer({ ...npmPeer(name, '1.18.0'), name: 'ripgrep-1.18.0' });

/** The folder that holds the real `rg`. Undefined where it cannot be had. */
export const ripgrepFolder = installed && join(installed, 'node_modules', name, 'bin');
