import type { EnvironmentVariables } from '#shared/processes/environment.ts';
import type { Runtime, RuntimeArea } from '../area.ts';
import { createBrowserImport } from './browser-import.ts';
import type { BrowserImport } from './contract.ts';
import { createBrowserImportRoutes } from './routes.ts';
import { createSafariSourceClient } from './safari-source.ts';

export function create({
  rootDir,
  permissions,
  productPolicy,
  host,
  areas,
  backgroundJobs,
}: Runtime): RuntimeArea<BrowserImport> {
  const { ORVAN_MAC_APP_STORE }: EnvironmentVariables = process.env;
  const browserImport = createBrowserImport({
    rootDir,
    permissions,
    productPolicy,
    safari: createSafariSourceClient(host, rootDir),
    isMacAppStore: ORVAN_MAC_APP_STORE === '1',
  });
  return {
    service: browserImport,
    routes: [
      {
        step: 32,
        name: 'browserImport',
        create: () =>
          createBrowserImportRoutes(
            rootDir,
            browserImport,
            () => areas.home,
            () => void backgroundJobs.enqueue(areas.usage.syncAccountLifecycle),
          ),
      },
    ],
  };
}
