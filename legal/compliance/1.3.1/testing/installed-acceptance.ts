// Accepts the disk images of 1.3.1 on the release Mac. Run it with Node in the checkout that they were built from, which
// lies beside that of 1.3.0.
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';

import { BRAND_DOMAIN } from '#shared/brand-config.ts';
import { installedAcceptance } from '../../../../scripts/release/macos/installed-acceptance.ts';
import { createMacOSSystem } from '../../../../scripts/release/macos/system.ts';

/**
 * Four steps up from `testing` lead past the version, `compliance` and `legal` to the root of the
 * checkout.
 */
const buildFolder = join(import.meta.dirname, '../../../..');
const outputFolder = join(buildFolder, 'release/production');
/**
 * Serves both as the file in the neighbouring checkout and as the published name, so the two can't
 * drift apart.
 */
const previousPackage = 'Orvanta-1.3.0-arm64.dmg';

// `source` is whatever commit HEAD names when this runs, so the checkout must still stand where
// the images were built; `trim` removes the newline that git prints. `feedNames` is anchored at
// both ends: it matches `Orvanta-1.3.1-x64.zip.blockmap`, but no file of 1.3.0 and no name with
// something added.
await installedAcceptance(
  {
    version: '1.3.1',
    source: execFileSync('git', ['rev-parse', 'HEAD'], { cwd: buildFolder, encoding: 'utf8' }).trim(),
    buildFolder,
    outputFolder,
    feedNames: /^(?:latest-mac\.yml|Orvanta-1\.3\.1-(?:arm64|x64)\.(?:zip|dmg)(?:\.blockmap)?)$/,
    packages: [
      {
        arch: 'arm64',
        package: join(outputFolder, 'Orvanta-1.3.1-arm64.dmg'),
        canonicalFolder: join(outputFolder, 'mac-arm64'),
      },
      {
        arch: 'x64',
        package: join(outputFolder, 'Orvanta-1.3.1-x64.dmg'),
        canonicalFolder: join(outputFolder, 'mac'),
      },
    ],
    previous: {
      version: '1.3.0',
      package: join(buildFolder, '../orvanta-1.3.0/release/production', previousPackage),
      checksumsUrl: `https://${BRAND_DOMAIN}/downloads/releases/mac/SHA256SUMS.txt`,
      publishedName: previousPackage,
    },
    protectedFolder: '/Applications',
    savedAppUrl: 'https://release-continuity.test/',
    evidenceFolder: join(buildFolder, '.orvan-data/release'),
  },
  createMacOSSystem(),
);
