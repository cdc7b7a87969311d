// Which browsers can be imported on which system, and where they keep their data.

import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';
import type { ImportBrowserId } from '#shared/browser-import/contract.ts';

/** The system that browsers are looked for on. */
export interface HostSystem {
  readonly platform: NodeJS.Platform;
  readonly home: string;
  readonly env: Readonly<Record<string, string | undefined>>;
}

export interface ImportBrowser {
  readonly id: ImportBrowserId;
  readonly name: string;
  readonly engine: 'chromium' | 'safari';
  /** For each system its places, the present one first. */
  readonly locations: Partial<Record<NodeJS.Platform, readonly Location[]>>;
}

type Location = readonly [base: keyof ReturnType<typeof baseFolders>, path: string];

const BROWSERS: readonly ImportBrowser[] = Object.freeze([
  {
    id: 'chrome',
    name: 'Google Chrome',
    engine: 'chromium',
    locations: {
      darwin: [['appSupport', 'Google/Chrome']],
      win32: [['localAppData', 'Google/Chrome/User Data']],
      linux: [['config', 'google-chrome']],
    },
  },
  {
    id: 'edge',
    name: 'Microsoft Edge',
    engine: 'chromium',
    locations: {
      darwin: [['appSupport', 'Microsoft Edge']],
      win32: [['localAppData', 'Microsoft/Edge/User Data']],
      linux: [['config', 'microsoft-edge']],
    },
  },
  {
    id: 'comet',
    name: 'Comet',
    engine: 'chromium',
    locations: {
      darwin: [['appSupport', 'Comet']],
      win32: [
        ['localAppData', 'Perplexity/Comet/User Data'],
        ['localAppData', 'Comet/User Data'],
      ],
    },
  },
  {
    id: 'dia',
    name: 'Dia',
    engine: 'chromium',
    locations: { darwin: [['appSupport', 'Dia/User Data']] },
  },
  {
    id: 'safari',
    name: 'Safari',
    engine: 'safari',
    locations: { darwin: [['home', 'Library/Safari']] },
  },
]);

export function thisSystem(): HostSystem {
  return { platform: process.platform, home: homedir(), env: process.env };
}

/** The browsers that can be imported on this system, in the order in which people see them. */
export function importBrowsers({ platform }: Pick<HostSystem, 'platform'> = thisSystem()): ImportBrowser[] {
  return BROWSERS.filter(({ locations }) => locations[platform]);
}

export function findImportBrowser(id: string, system: HostSystem = thisSystem()): ImportBrowser | undefined {
  return importBrowsers(system).find((browser) => browser.id === id);
}

/** The folders in which the browser's data may lie. */
export function browserRoots(
  browser: ImportBrowser | undefined,
  system: HostSystem = thisSystem(),
): string[] {
  const { join } = system.platform === 'win32' ? win32 : posix;
  const bases = baseFolders(system, join);
  const locations = browser?.locations[system.platform] ?? [];
  return locations.map(([base, path]) => join(bases[base], ...path.split('/')));
}

function baseFolders({ home, env }: HostSystem, join: (...parts: string[]) => string) {
  return {
    home,
    appSupport: join(home, 'Library', 'Application Support'),
    localAppData: env.LOCALAPPDATA || join(home, 'AppData', 'Local'),
    config: env.XDG_CONFIG_HOME || join(home, '.config'),
  };
}
