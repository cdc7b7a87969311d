// Tests in real pages need the pages.
export { ensurePages as setup } from '../apps/desktop-agent/renderer/scripts/ensure-pages.ts';
