import { createHash } from 'node:crypto';
import { lstat, mkdir, realpath } from 'node:fs/promises';
import { basename, dirname } from 'node:path';

import { atomicWrite } from '#common/storage/atomic-write.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { type JsonRecord, textOf } from '#shared/checks.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import type { PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import { shortDigest } from '../turns/permissions/permission-key.ts';
import type { Permissions } from '../turns/permissions/permissions.ts';
import {
  isWithin,
  resolveWorkspacePath,
  type WorkspacePath,
  type WorkspaceSettings,
} from './workspace-path.ts';

export interface WorkspaceFileTools extends WorkspaceSettings {
  readonly permissions: Pick<Permissions, 'hasPermissionGrant'>;
}

const ACTION = 'create_workspace_file';
const MAX_FILE_BYTES = 2 * 1024 * 1024;

/** Writes a text file into the workspace, once the user has allowed exactly this text in exactly this place. */
export async function createWorkspaceFile(
  tools: WorkspaceFileTools,
  parameters: JsonRecord,
): Promise<TaskExecution> {
  const content = textOf(parameters.content);
  const bytes = Buffer.byteLength(content);
  if (bytes > MAX_FILE_BYTES) {
    return failed('workspace_file_too_large', 'File content must be 2 MB or smaller.');
  }
  try {
    const target = await resolveWorkspacePath(textOf(parameters.path), tools);
    const { path } = target;
    const isReplacing = await existsAsFile(path);
    if (isReplacing && parameters.overwrite !== true) {
      const pendingTask = { ...parameters, action: ACTION, overwrite: true };
      const execution = failed('workspace_file_exists', `The file already exists: ${path}`);
      return { ...execution, needsUserInput: true, pendingTask };
    }

    const permission = writePermission(path, content, isReplacing);
    const isAllowed =
      parameters.approvedStateChange === true || (await tools.permissions.hasPermissionGrant(permission));
    if (!isAllowed) {
      const pendingTask = { ...parameters, action: ACTION, path };
      const message = `Review and approve ${isReplacing ? 'replacing' : 'creating'} ${path}.`;
      return { ...failed('permission_required', message), permission, pendingTask };
    }
    await write(target, content);
    return written(path, bytes, isReplacing);
  } catch (error) {
    return failed(errorCode(error) || 'workspace_path_invalid', errorMessage(error));
  }
}

/** The user allows one text in one place: leave for it covers no other. */
function writePermission(targetPath: string, content: string, overwrite: boolean): PermissionRequest {
  const contentHash = createHash('sha256').update(content).digest('hex');
  return {
    action: ACTION,
    risk: 'state_change',
    domain: 'local',
    scope: shortDigest(JSON.stringify({ targetPath, contentHash, overwrite })),
    label: `${overwrite ? 'Replace' : 'Create'} ${basename(targetPath)}`,
  };
}

async function existsAsFile(path: string): Promise<boolean> {
  const target = await lstat(path).catch(() => null);
  if (target?.isSymbolicLink()) {
    throw codedError('workspace_symlink_not_allowed', `${BRAND_NAME} will not replace a symbolic link.`);
  }
  if (target?.isDirectory()) {
    throw codedError('workspace_target_is_directory', 'Choose a file path, not a directory.');
  }
  return target !== null;
}

async function write({ path, root }: WorkspacePath, content: string): Promise<void> {
  const folder = dirname(path);
  try {
    await mkdir(folder, { recursive: true });
    // The folders may have been exchanged while the user was thinking.
    if (isWithin(await realpath(root), await realpath(folder))) return await atomicWrite(path, content);
  } catch (error) {
    throw codedError('workspace_write_failed', errorMessage(error), { cause: error });
  }
  const message = 'The destination escaped the allowed workspace folder.';
  throw codedError('workspace_path_not_allowed', message);
}

function written(path: string, bytes: number, overwritten: boolean): TaskExecution {
  const summary = overwritten ? 'File updated' : 'File created';
  return {
    ok: true,
    action: ACTION,
    path,
    bytes,
    overwritten,
    message: `${overwritten ? 'Updated' : 'Created'} ${path}.`,
    verified: true,
    evidenceCache: { action: ACTION, path, title: basename(path), summary, extractedData: { path } },
  };
}

function failed(reason: string, message: string): TaskExecution {
  return { ok: false, action: ACTION, reason, message };
}
