import type { Runtime, RuntimeArea } from '../area.ts';
import type { ActionRequest, ExecuteAction } from '../turns/executors/action-executor.ts';
import { runReadOnlyWorkspaceCommand } from './commands/commands.ts';
import { fetchGitHubPullRequest } from './github-pull-request.ts';
import { type OpenPages, savePageScreenshot } from './screenshot.ts';
import type { ToolInputs, ToolResult, Workspace } from './tool-results.ts';
import { createWorkspaceAgent } from './workspace-agent.ts';
import { createWorkspaceFile } from './write-files.ts';

type Work = (
  workspace: Workspace & OpenPages,
  parameters: ToolInputs,
  turn: ActionRequest['turn'],
) => Promise<ToolResult>;

export function create({ rootDir, permissions, ai, productPolicy, browser, services }: Runtime): RuntimeArea {
  const runWorkspaceAgent = createWorkspaceAgent({ ai, productPolicy });

  const executor =
    (work: Work): ExecuteAction =>
    async ({ action, parameters, browserRuntime, turn }) => {
      const { resolveRuntime = browser.getRuntime } = turn;
      const {
        withBrowserPageLock = (page, run) =>
          services().browserAutomation.browserPageOperations.run(page, run),
      } = turn;
      const pages = async () =>
        (browserRuntime ?? (await resolveRuntime().catch(() => null)))?.context.pages() ?? [];
      return {
        ...(await work({ rootDir, permissions, pages, withBrowserPageLock }, parameters, turn)),
        action,
      };
    };

  return {
    executors: {
      workspace_agent: executor((workspace, parameters, { message }) =>
        runWorkspaceAgent(workspace, parameters, message),
      ),
      create_workspace_file: executor(createWorkspaceFile),
      run_workspace_read_command: executor(async (workspace, parameters) =>
        asPrinted(await runReadOnlyWorkspaceCommand(workspace, parameters)),
      ),
      get_github_pull_request: executor(fetchGitHubPullRequest),
      save_page_screenshot: executor((workspace, parameters, { activeBrowserPage }) =>
        savePageScreenshot(workspace, { ...parameters, url: parameters.url || activeBrowserPage?.url() }),
      ),
    },
  };
}

/** The result of a command, shown as code: what it printed is no Markdown. */
function asPrinted(result: ToolResult): ToolResult {
  if (!result.output) return result;
  return {
    ...result,
    verified: true,
    message: String(result.output).replace(/^/gm, '    ').replace(/^/, 'Output:\n\n'),
  };
}
