import { fileURLToPath } from 'node:url';
import { buildPages } from './build-pages.ts';

const folder = fileURLToPath(new URL('../dist', import.meta.url));
await buildPages(folder, process.env.ORVAN_ASSET_VERSION || 'dev-local');
console.log('[Orvanta] Pages built.');
