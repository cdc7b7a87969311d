import { join } from 'node:path';

import { BRAND_DOMAIN } from '#shared/brand-config.ts';
import { RELEASE_MACHINE, type WindowsRelease } from '../../../../scripts/release/windows/driver.ts';
import { windowsSystem } from '../../../../scripts/release/windows/system.ts';

/** 1.2.9 for Windows, and the machine that tries it. This checkout is the one that the candidate was built from. */
export const windowsRelease: WindowsRelease = {
  system: windowsSystem,
  platform: process.platform,
  env: {},
  runnerAccount: 'orvanta-release',
  toolsFolder: 'C:/ReleaseTools',
  installedFolder: 'C:/ReleaseTools/installed',
  releaseFolder: join(import.meta.dirname, '../../../..'),
  baseline: {
    version: '1.2.8',
    url: `https://${BRAND_DOMAIN}/downloads/releases/windows/Orvanta-1.2.8-x64.exe`,
  },
  candidate: {
    version: '1.2.9',
    installer: 'release/production-unsigned/windows/Orvanta-1.2.9-x64.exe',
    canonicalBuild: 'release/production-unsigned/windows/win-unpacked',
    sourceFiles: [
      'apps/desktop-agent/host/app/application-icon.png',
      'apps/desktop-agent/renderer/public/index.html',
      'apps/desktop-agent/renderer/public/password-manager.html',
      'apps/desktop-agent/renderer/public/styles/tokens.css',
    ],
  },
  productionConfig: 'apps/desktop-agent/build/release-config.json',
  brokerUrl: `https://api.${BRAND_DOMAIN}`,
  accountUrl: `https://${BRAND_DOMAIN}/account`,
  limits: RELEASE_MACHINE,
  say: console.log,
};
