// The action `run_codex_task`: everything that must hold before Codex may work in a repository.
import { execFile } from 'node:child_process';
import { isAbsolute } from 'node:path';
import { promisify } from 'node:util';

import { canonicalFolder, rememberedCodexRepository } from '#common/codex-repository.ts';
import { membersOf, textOf } from '#shared/checks.ts';
import type { CodexState } from '#shared/integrations/codex.ts';
import type { PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import type { Reason } from '#shared/turns/reasons.ts';
import { runExternalOperation } from '../../execution/external-operation.ts';
import {
  getRequestCancellationSignal,
  throwIfRequestCancelled,
} from '../../execution/request-cancellation.ts';
import { currentExecution } from '../../execution/scope.ts';
import { shownArguments } from '../../turns/approvals/shown-arguments.ts';
import type { ActionRequest } from '../../turns/executors/action-executor.ts';
import { shortDigest } from '../../turns/permissions/permission-key.ts';
import type { Permissions } from '../../turns/permissions/permissions.ts';
import type { CodexConnection } from './connection.ts';
import { codexEnvironment, codexExecutable } from './program.ts';
import { CODEX_NOT_STARTED, runCodexTurn } from './turn.ts';

export interface CodexTaskTools {
  readonly rootDir: string;
  readonly connection: Pick<CodexConnection, 'status'>;
  readonly permissions: Pick<Permissions, 'hasPermissionGrant'>;
}

const action = 'run_codex_task';
const LARGEST_INPUT_BYTES = 256 * 1024;
const IDLE_TIMEOUT_MS = 180_000;

export async function runCodexTask(
  tools: CodexTaskTools,
  parameters: ActionRequest['parameters'],
): Promise<TaskExecution> {
  return {
    action,
    route: 'codex_sdk',
    presentation: 'conversation',
    ...(await attemptTask(tools, parameters)),
  };
}

async function attemptTask(
  { rootDir, connection, permissions }: CodexTaskTools,
  parameters: ActionRequest['parameters'],
): Promise<TaskExecution> {
  if (currentExecution()?.privateSession) {
    const message =
      'Codex SDK keeps its own local session history. Start this task in a regular conversation to use Codex.';
    return { ok: false, reason: 'codex_private_session_unavailable', message };
  }
  const description = textOf(parameters.description).trim();
  if (!description) return waiting('codex_goal_required', 'Describe the task for Codex.');

  const readOnly = parameters.enforcedRisk === 'read_only';
  const source = parameters.source ?? null;
  const task = { description, source, enforcedRisk: readOnly ? 'read_only' : 'state_change' } as const;
  const folder = textOf(parameters.cwd) || (await rememberedCodexRepository(rootDir));
  if (!folder || !isAbsolute(folder)) {
    const { state } = await connection.status().catch(() => ({ state: 'unavailable' }));
    const originalCommand = textOf(parameters.originalCommand || parameters.command) || description;
    const message =
      state === 'connected'
        ? 'Codex is connected. Choose a repository to continue this task.'
        : 'Connect Codex and choose a repository to continue this task.';
    return {
      ...waiting('codex_setup_required', message),
      route: '',
      nativeSetup: { integration: 'codex', state },
      pendingTask: { action, ...task, cwd: null, originalCommand },
    };
  }
  const cwd = await canonicalFolder(folder).catch(() => null);
  if (!cwd) {
    return waiting(
      'codex_workspace_unavailable',
      'That repository folder is unavailable. Choose an existing local folder.',
    );
  }
  const input = JSON.stringify({ request: description, sourceMaterial: source });
  if (Buffer.byteLength(input) > LARGEST_INPUT_BYTES) {
    return waiting(
      'codex_input_too_large',
      'The material is too large for this Codex task. Select a smaller source.',
    );
  }

  const pendingTask = { action, ...task, cwd } as const;
  const state = await loginState();
  const setup = { integration: 'codex', state, cwd };
  if (state !== 'connected') {
    const refusal =
      state === 'signin_required'
        ? waiting('codex_login_required', 'Connect Codex to continue this task.')
        : waiting(
            'codex_runtime_unavailable',
            'The Codex runtime could not start. Retry after checking the installation.',
          );
    return { ...refusal, route: '', nativeSetup: setup, pendingTask };
  }

  const scope = shortDigest(JSON.stringify({ cwd, input, readOnly, commandNetworkAccess: !readOnly }));
  const label = `${readOnly ? 'Inspect' : 'Work in'} ${cwd} with Codex`;
  const permission: PermissionRequest = { action, domain: 'local', risk: 'state_change', scope, label };
  if (!(await permissions.hasPermissionGrant(permission))) {
    const message = approvalMessage(cwd, readOnly);
    return {
      ok: false,
      reason: 'permission_required',
      message,
      permission,
      subject: { what: `${readOnly ? 'Inspect' : 'Work in'} a folder with Codex`, where: cwd, toWhom: [] },
      // The task in the words in which Codex gets it, and not in the person's.
      approvalPreview: { fields: shownArguments({ task: description, source: source ?? undefined }).fields },
      codexRepository: setup,
      codexPlan: { ...task, cwd },
      pendingTask,
    };
  }

  return runExternalOperation<TaskExecution>(
    {
      effect: readOnly ? 'read' : 'write',
      key: ['codex', scope],
      rootDir,
      stage: 'codex_task',
      timeoutMs: IDLE_TIMEOUT_MS,
      refused: ({ reason }) => reason === CODEX_NOT_STARTED,
    },
    (signal, renew) => runCodexTurn({ description, source, cwd, readOnly, scope }, signal, renew),
  );
}

async function loginState(): Promise<CodexState> {
  try {
    await promisify(execFile)(codexExecutable(), ['login', 'status'], {
      env: codexEnvironment(),
      timeout: 10_000,
      maxBuffer: 8192,
      signal: getRequestCancellationSignal() ?? undefined,
      windowsHide: true,
    });
    return 'connected';
  } catch (error) {
    throwIfRequestCancelled();
    return membersOf(error).code === 1 ? 'signin_required' : 'unavailable';
  }
}

function approvalMessage(cwd: string, readOnly: boolean): string {
  const reach = readOnly
    ? 'This inspection uses a read-only sandbox without command network access.'
    : 'Repository commands can access the internet to install dependencies and retrieve remote resources. This does not approve pushing or publishing changes.';
  return `Approve sending this task and its source material to your Codex account. Codex will ${readOnly ? 'read' : 'read and edit'} files in ${cwd}. ${reach}`;
}

function waiting(reason: Reason, message: string): TaskExecution {
  return { ok: false, reason, message, needsUserInput: true };
}
