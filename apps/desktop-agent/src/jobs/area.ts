import type { Runtime, RuntimeArea } from '../area.ts';
import { ensureHostedAccess, requestMissingPolicy } from '../hosted/access/ensure-hosted-access.ts';
import { createJobSearchChat } from './conversation/job-search-chat.ts';
import { createJobSearchRouteHandler } from './job-search-routes.ts';
import { readJobSearchInputs, requirePreferenceLimits } from './preferences.ts';
import { createJobSearchScheduler } from './schedule/scheduler.ts';
import { createJobSearchRun } from './search/run-job-search.ts';

export function create(runtime: Runtime): RuntimeArea {
  const { rootDir, productPolicy, ai, billing, areas, hostedServices, taskHistory, onStop } = runtime;
  const tools = { rootDir, productPolicy, ai, billing };
  const search = createJobSearchRun(tools);

  return {
    executors: {
      /** The step of an automation: its inputs are those of a search. */
      job_search: async ({ action, parameters }) => {
        const result = await search(readJobSearchInputs(parameters, requirePreferenceLimits(productPolicy)));
        return { ...result, action };
      },
    },
    routes: [
      {
        step: 5,
        name: 'jobSearch',
        create: () =>
          createJobSearchRouteHandler({
            rootDir,
            productPolicy,
            chat: createJobSearchChat({ ...tools, search }),
            inspectForm: (evidence) => areas.documents.inspectForm(evidence),
            requestPolicy: () => requestMissingPolicy(hostedServices, productPolicy),
          }),
      },
    ],
    start() {
      const scheduler = createJobSearchScheduler({
        rootDir,
        productPolicy,
        search,
        saveHistory: taskHistory.saveTaskHistory,
        ensureAccess: () => ensureHostedAccess(hostedServices),
      });
      onStop(scheduler.stop);
      scheduler.start();
    },
  };
}
