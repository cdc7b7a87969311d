/*
 * Builds the pages into `dist`, one folder above this one; an unset or empty asset version becomes
 * `dev-local`.
 */
import { fileURLToPath } from 'node:url';
import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import { buildPages } from './build-pages.ts';

const folder = fileURLToPath(new URL('../dist', import.meta.url));
const { ORVAN_ASSET_VERSION: version }: EnvironmentVariables = process.env;
await buildPages(folder, version || 'dev-local');
console.log('[Orvanta] Pages built.');
