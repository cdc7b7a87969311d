// Commands in a working folder: at once where they can only read, else after approval and in the system's sandbox.

import { lstat } from 'node:fs/promises';
import { basename } from 'node:path';
import { textOf } from '#shared/checks.ts';
import { codedError } from '#shared/coded-error.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import {
  answering,
  askForLeave,
  failed,
  localEvidence,
  type ToolInputs,
  type ToolResult,
  type Workspace,
} from '../tool-results.ts';
import { resolveWorkspacePath } from '../workspace-path.ts';
import { type Invocation, normalizeReadOnlyCommand, validateCommandPaths } from './read-only-policy.ts';
import { executeGit } from './run-git.ts';
import {
  commandErrorMessage,
  executeFile,
  executeSandboxedFile,
  type ProgramOutput,
  requireSandbox,
  type System,
} from './run-program.ts';

export function runReadOnlyWorkspaceCommand(
  workspace: Workspace & System,
  parameters: ToolInputs,
): Promise<ToolResult> {
  return answering('workspace_path_invalid', async () => {
    const invocation = normalizeReadOnlyCommand(parameters);
    const { program, args } = invocation;
    const place = await resolveWorkspacePath(textOf(parameters.cwd), workspace);
    const { path: cwd } = place;
    await validateCommandPaths(invocation, cwd);
    const running =
      program === 'git' ? executeGit(args, place, workspace) : executeFile(program, args, cwd, workspace);
    return commandResult(running, { program, cwd, action: 'run_workspace_read_command', kind: 'read-only' });
  });
}

/** Runs a command in the workspace. Only the policy decides what is harmless, whatever the planner says of it. */
export function runWorkspaceCommand(
  workspace: Workspace & System,
  parameters: ToolInputs,
): Promise<ToolResult> {
  return answering('workspace_path_invalid', async () => {
    const { program, args } = normalizeWorkspaceCommand(parameters);
    if (isReadOnly({ program, args }))
      return runReadOnlyWorkspaceCommand(workspace, { ...parameters, program, args });
    const { path: cwd } = await resolveWorkspacePath(textOf(parameters.cwd), workspace);
    if (!(await lstat(cwd)).isDirectory()) {
      return failed('workspace_target_not_directory', 'The command working folder must be a directory.');
    }
    await requireSandbox(workspace);
    const action = 'workspace_run_command';
    const whole = [program, ...args.map((argument) => JSON.stringify(argument))].join(' ');
    const shown = whole.length > 240 ? `${whole.slice(0, 237)}...` : whole;
    const asked = await askForLeave(workspace, parameters, {
      action,
      targetPath: cwd,
      details: { program, args },
      label: `Run ${shown} in ${basename(cwd) || cwd}`,
      what: `Run ${shown}`,
      where: cwd,
      question: `Review and approve running ${shown} inside ${cwd}. Network access will remain blocked.`,
      pendingTask: { ...parameters, cwd },
    });
    if (asked) return asked;
    const running = executeSandboxedFile(program, args, cwd, workspace);
    return commandResult(running, { program, cwd, action, kind: 'sandboxed' });
  });
}

function isReadOnly({ program, args }: Invocation): boolean {
  try {
    return Boolean(normalizeReadOnlyCommand({ program, args }));
  } catch {
    return false;
  }
}

function normalizeWorkspaceCommand(command: ToolInputs): Invocation {
  const invalid = (message: string) => codedError('workspace_command_invalid', message);
  if (!Array.isArray(command.args)) {
    throw invalid(
      'Generic commands require a program and an argument array; command strings are not accepted.',
    );
  }
  const program = textOf(command.program).trim();
  const args = command.args.map(textOf);
  if (!/^[\w.+-]+$/.test(program)) {
    throw invalid('Choose an executable name from PATH without a directory or shell syntax.');
  }
  if (args.length > 80) throw invalid('A command may contain at most 80 arguments.');
  if (args.some((argument) => argument.length > 8192 || argument.includes('\0'))) {
    throw invalid('Command arguments cannot contain null bytes or more than 8192 characters.');
  }
  return { program, args };
}

async function commandResult(
  running: Promise<ProgramOutput>,
  {
    program,
    cwd,
    action,
    kind,
  }: Record<'program' | 'cwd' | 'kind', string> & { readonly action: ActionName },
): Promise<ToolResult> {
  const { output } = await running.catch((error) => {
    throw codedError('workspace_command_failed', commandErrorMessage(error, `The ${kind} command failed.`));
  });
  return {
    ok: true,
    path: cwd,
    output,
    message: output || `${program} completed without output.`,
    evidenceCache: localEvidence(action, cwd, output || 'Command completed without output'),
  };
}
