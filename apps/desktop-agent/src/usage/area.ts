import type { Runtime, RuntimeArea } from '../area.ts';
import { createTaskUsageRecorder } from '../execution/task-usage.ts';
import { createRouteTable } from '../runtime/route-table.ts';
import { sendJson } from '../runtime/send-json.ts';
import { createAccountLifecycleSync } from './account-lifecycle.ts';
import { createAnalyticsTaxonomy } from './analytics-taxonomy.ts';
import { getBrowsingTime } from './browsing-time.ts';
import type { Usage } from './contract.ts';
import { createDesktopAnalytics } from './desktop-analytics.ts';
import { createTaskUsageTracker } from './task-usage-tracker.ts';

export function create(runtime: Runtime): RuntimeArea<Usage> {
  const { rootDir, hostedAccount, hostedServices, backgroundJobs, productPolicy, host, onStop } = runtime;
  const version = runtime.runtimeVersion.replace(/^desktop-/, '');
  const tracker = createTaskUsageTracker({ rootDir, ensureAccess: hostedServices.currentAccess });
  onStop(tracker.close);
  const recorder = createTaskUsageRecorder(backgroundJobs, tracker);
  const analytics = createDesktopAnalytics({
    rootDir,
    appVersion: version,
    releaseChannel: runtime.releaseChannel,
    account: hostedAccount,
  });
  const lifecycle = createAccountLifecycleSync({
    rootDir,
    version,
    installed: runtime.directInstallationConfirmed,
    account: hostedAccount,
    readProfile: async () => (await runtime.services().userPlaces.readBrowserImportSummary())?.profile,
  });

  return {
    service: { analytics, syncAccountLifecycle: lifecycle.sync },
    turn: {
      taskAnalytics: { ...createAnalyticsTaxonomy(productPolicy.getDesktopProductPolicy), ...analytics },
      taskUsage: recorder,
    },
    executors: {
      get_browsing_time: ({ parameters }) =>
        getBrowsingTime({ host, spaces: runtime.areas.home }, parameters),
    },
    // Before there is access nothing could be told, and nobody is to be asked for it.
    start: async () => {
      await hostedServices.connected;
      const tellOpening = async () => {
        await analytics.trackFirstLaunch();
        await analytics.trackAppOpened();
        await lifecycle.sync();
      };
      backgroundJobs.enqueue([tellOpening, () => tracker.sync()]);
    },
    routes: [
      {
        step: 2,
        name: 'browserOpenUsage',
        create: () =>
          createRouteTable({
            async 'POST /api/usage/browser-open'(_request, reply) {
              sendJson(reply, 200, { ok: true, ...(await tracker.recordBrowserOpen()) });
            },
          }),
      },
      {
        step: 28,
        name: 'localUsage',
        create: () =>
          createRouteTable({
            async 'GET /api/usage/local'(_request, reply) {
              sendJson(reply, 200, { ok: true, usage: await tracker.currentMonth() });
            },
          }),
      },
    ],
  };
}
