// The ways into Docs. What does the work is loaded at its first use: it brings a sanitiser and a Markdown renderer.
import type { Page } from 'playwright-core';

import type { TaskExecution } from '#shared/turns/execution.ts';
import type { ReadBrowserPageSource, RunPlanStep } from '../../browser/contract.ts';
import type { RuntimeServices } from '../../runtime/services.ts';
import type { ActionExecutors, ActionRequest, ExecuteAction } from '../../turns/executors/action-executor.ts';

export interface DocumentTools extends Pick<RuntimeServices, 'ai' | 'browser' | 'rootDir'> {
  readonly operations: () => RuntimeServices['browserAutomation']['browserPageOperations'];
}

const reading = () => import('./read-doc.ts');
const editing = () => import('./edit-doc.ts');

export function createGoogleDocs({ ai, browser, rootDir, operations }: DocumentTools) {
  const read = async (page: Page) => (await reading()).readGoogleDocContent(page, rootDir);

  function onDocument(work: (page: Page, request: ActionRequest) => Promise<TaskExecution>): ExecuteAction {
    return async (request) => {
      const { action, parameters, turn } = request;
      const browserRuntime = request.browserRuntime ?? (await (turn.resolveRuntime ?? browser.getRuntime)());
      const document = {
        pages: browserRuntime.context.pages(),
        requestedUrl: parameters.url_or_query,
        sourceContextUrl: turn.activeBrowserUrl,
        openPage: () => browser.createPage(browserRuntime, { owner: 'task' }),
        withPageLock: turn.withBrowserPageLock ?? operations().run,
      };
      return { ...(await (await reading()).withGoogleDoc(document, (page) => work(page, request))), action };
    };
  }

  const readGoogleDocSource: ReadBrowserPageSource = async (source) =>
    (await reading()).withGoogleDoc(source, read);
  const applyChange: RunPlanStep = async (step, stage) => (await editing()).applyReviewedChange(step, stage);

  return {
    readGoogleDocSource,
    planSteps: { google_doc_edit: applyChange, google_doc_insert_image: applyChange },
    executors: {
      read_google_doc: onDocument(read),
      edit_google_doc: onDocument(async (page, request) => (await editing()).proposeEdits(page, request, ai)),
      generate_google_doc_image: onDocument(async (page, request) =>
        (await editing()).proposeImage(page, request, ai),
      ),
    } satisfies ActionExecutors,
  };
}
