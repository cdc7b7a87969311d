import { join } from 'node:path';

/** The product's typeface, as small as its own short texts allow, for pages that the page server does not serve. */
export const TYPEFACE_FILE = join(import.meta.dirname, '../../renderer/dist/fonts/InterVariable-latin.woff2');
