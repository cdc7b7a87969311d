import type { InstallationContract } from '../../contracts/installation/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { DefaultBrowserCreditsPopup } from './credits-popup.tsx';
import { defaultBrowserRewards, followDefaultBrowser } from './default-browser-rewards.ts';

export const installationArea: BundleArea<InstallationContract> = {
  features: { defaultBrowserRewards: () => defaultBrowserRewards },
  islands: { 'home-default-browser-banner': DefaultBrowserCreditsPopup },
  start: followDefaultBrowser,
};
