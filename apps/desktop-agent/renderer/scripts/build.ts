// Builds the UI pages and says what is still a stub in them.
import { fileURLToPath } from 'node:url';
import { buildPages } from './build-pages.ts';

const folder = fileURLToPath(new URL('../dist', import.meta.url));
const { stubs } = await buildPages(folder, process.env.ORVAN_ASSET_VERSION || 'dev-local');
if (stubs.length > 0) console.log(`[Orvanta] Pages built. ${stubs.length} stubs left: ${stubs.join(', ')}`);
else console.log('[Orvanta] Pages built.');
