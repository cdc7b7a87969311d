import type { EvidenceCache } from '#shared/turns/execution.ts';
import { type PlannedTask, parsePlannedTask } from '#shared/turns/plan.ts';
import type { Runtime, RuntimeArea } from '../area.ts';
import type { ActionRequest } from '../turns/executors/action-executor.ts';
import { createContentPublishing } from './content-publishing.ts';
import type { Publishing } from './contract.ts';
import { createContentPublishingRouteHandler } from './publishing-routes.ts';
import {
  executeWordpressPublish,
  prepareContentDocument,
  prepareWordpressPublish,
  type SourceReaders,
} from './publishing-steps.ts';
import { createWordpressConnections } from './wordpress-connections.ts';
import { prepareWordpressTask } from './wordpress-task.ts';

export function create(runtime: Runtime): RuntimeArea<Publishing> {
  const { rootDir, ai, credentials } = runtime;
  const blogs = createWordpressConnections(rootDir, credentials);
  const tools = { rootDir, ai, blogs };
  const content = createContentPublishing(rootDir);
  const prepareTask = (task: PlannedTask, evidence?: EvidenceCache | null) =>
    prepareWordpressTask(tools, content, task, evidence);

  function readersFor({ browserRuntime: browser, turn }: ActionRequest): SourceReaders {
    const { agentTurnCore, browserWork } = runtime.services();
    const shownPage = turn.activeBrowserPage;
    return {
      ...(browser &&
        browserWork && {
          capturePage: (url) => browserWork.capturePageContentAtUrl(browser, { url, shownPage }),
        }),
      readConnectedApp: (request) =>
        agentTurnCore.runKnownAction(browser, 'connected_app_read', request, turn),
    };
  }

  return {
    service: { content, blogs, prepareTask },
    turn: {
      publishing: {
        executeWordpressPublish: (plan, options) => executeWordpressPublish(tools, plan, options),
      },
    },
    executors: {
      prepare_content_document: (request) =>
        prepareContentDocument(tools, request.parameters, readersFor(request)),
      prepare_wordpress_publish: ({ parameters }) => prepareWordpressPublish(tools, parameters),
      // A step of an automation that the user has approved; a task asks first.
      publish_wordpress_document: ({ parameters, turn }) =>
        parameters.approvedStateChange === true
          ? executeWordpressPublish(tools, parameters, { approved: true, inAutomation: true })
          : prepareTask(parsePlannedTask(parameters), turn.evidenceCache),
    },
    routes: [
      {
        step: 5,
        name: 'contentPublishing',
        create: () => createContentPublishingRouteHandler(blogs, credentials),
      },
    ],
  };
}
