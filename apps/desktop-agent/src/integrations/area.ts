import type { Runtime, RuntimeArea } from '../area.ts';
import type { JiraProjects, NativeAdapters } from '../providers/contract.ts';
import type { ExecuteAction } from '../turns/executors/action-executor.ts';
import { createCodexConnection } from './codex/connection.ts';
import { createCodexConnectionRoutes } from './codex/routes.ts';
import { runCodexTask } from './codex/task.ts';
import { createGoogle, type Google } from './google/google.ts';
import { createJira, createJiraRoutes } from './jira/jira.ts';
import { createMusic } from './music/music.ts';
import { createSiteActions } from './site-actions.ts';
import { createIntegrationStatusRoute } from './status-route.ts';

export interface Integrations {
  readonly google: Google;
  readonly jira: JiraProjects;
  readonly runCodexTask: NonNullable<NativeAdapters['run_codex_task']>;
}

export function create(runtime: Runtime): RuntimeArea<Integrations> {
  const { browser, permissions, rootDir, services, siteAddresses } = runtime;
  const workInBrowser: ExecuteAction = ({ browserRuntime: given, parameters, turn }) =>
    services().agentTurnCore.runKnownAction(given, 'sandboxed_browser_steps', parameters, turn);
  const google = createGoogle(runtime);
  const jira = createJira(runtime, workInBrowser);
  const music = createMusic(runtime);
  const codex = { rootDir, permissions, connection: createCodexConnection() };
  runtime.onStop(codex.connection.stop);

  return {
    service: {
      google: google.service,
      jira: jira.service,
      runCodexTask: (task) => runCodexTask(codex, { ...task }),
    },
    turn: { googleApps: google.googleApps },
    executors: {
      ...google.executors,
      ...jira.executors,
      run_codex_task: ({ parameters }) => runCodexTask(codex, parameters),
      ...(browser.available && {
        ...music.executors,
        ...createSiteActions({ siteAddresses, permissions, workInBrowser }),
      }),
    },
    routes: [
      ...google.routes,
      {
        step: 4,
        name: 'codexConnection',
        create: () => createCodexConnectionRoutes(codex.connection, runtime.taskHistory),
      },
      { step: 10, name: 'integrationStatus', create: createIntegrationStatusRoute },
      { step: 34, name: 'jira', create: createJiraRoutes },
      { step: 38, name: 'media', create: music.createRoutes },
    ],
  };
}
