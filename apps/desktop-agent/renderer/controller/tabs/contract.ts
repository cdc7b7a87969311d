export { openInItsSpace } from './chrome/closed-tabs.ts';
