export { defaultBrowserRewards } from './default-browser-rewards.ts';
