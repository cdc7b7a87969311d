// What every tool of the workspace is given, and how it answers.

import { basename, relative, resolve, sep } from 'node:path';
import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { JsonRecord } from '#shared/checks.ts';
import { errorCode, errorMessage } from '#shared/coded-error.ts';
import type { ApprovableId } from '#shared/turns/action-definitions.ts';
import type { ActionName } from '#shared/turns/action-names.ts';
import type { EvidenceCache, PermissionRequest, TaskExecution } from '#shared/turns/execution.ts';
import type { TaskInputs } from '#shared/turns/plan.ts';
import type { ApprovalPreview } from '#shared/turns/proposal.ts';
import { type Reason, reasonFrom } from '#shared/turns/reasons.ts';
import { throwIfRequestCancelled } from '../execution/request-cancellation.ts';
import { shortDigest } from '../turns/permissions/permission-key.ts';
import type { Permissions } from '../turns/permissions/permissions.ts';
import type { PullRequest } from './github-pull-request.ts';
import { isWithin, type WorkspaceSettings } from './workspace-path.ts';

export interface Workspace extends WorkspaceSettings {
  readonly permissions: Pick<Permissions, 'hasPermissionGrant'>;
}

/** What a tool is told: by the planner, for which it is an action, or by the agent for local folders. */
export type ToolInputs = TaskInputs & {
  readonly [Name in
    | 'args'
    | 'expected'
    | 'fullPage'
    | 'glob'
    | 'number'
    | 'pr'
    | 'program'
    | 'recursive'
    | 'replace_all'
    | 'replaceAll'
    | 'replacement'
    | 'repo'
    | 'repository']?: unknown;
};

export interface ToolResult extends TaskExecution {
  readonly content?: string;
  readonly entries?: readonly { readonly path: string; readonly type: string }[];
  readonly matches?: readonly string[];
  readonly truncated?: boolean;
  readonly pullRequest?: PullRequest;
  /** What a task of several steps has done. */
  readonly toolTrace?: readonly JsonRecord[];
}

export function failed(reason: Reason, message: string, needsUserInput = false): ToolResult {
  return { ok: false, reason, message, ...(needsUserInput && { needsUserInput }) };
}

/** Asks whether to replace a file. What stands there is the user's. `message` says where. */
export function askToReplace(message: string, pendingTask: JsonRecord): ToolResult {
  const yes = 'Yes, replace it';
  return {
    ...failed('workspace_file_exists', `${message}\n\nReplace it?`, true),
    nextActions: [{ label: yes, command: yes, risk: 'draft' }],
    pendingTask,
  };
}

/**
 * Makes the result of a tool. It answers every failure, with its code as the reason. Only the user's stop is
 * thrown.
 */
export function answering(reason: Reason, work: () => Promise<ToolResult>): Promise<ToolResult> {
  return work().catch((error) => {
    throwIfRequestCancelled();
    const trouble = storageTrouble(error);
    const failure = failed(reasonFrom(errorCode(error)) ?? reason, trouble ?? errorMessage(error));
    return trouble ? { ...failure, retryable: true } : failure;
  });
}

export function localEvidence(action: ActionName, path: string, summary: string): EvidenceCache {
  return { action, path, title: basename(path), summary, extractedData: { path } };
}

/** One change, as the user is asked for it. */
export interface Change {
  readonly action: ApprovableId;
  readonly targetPath: string;
  /** All that makes it this change and no other. */
  readonly details: object;
  readonly label: string;
  readonly what: string;
  /** The folder in which it is done. */
  readonly where: string;
  readonly question: string;
  /** What the user sees of it before allowing it. */
  readonly approvalPreview?: ApprovalPreview;
  /** What brings the same change about again. */
  readonly pendingTask: JsonRecord;
}

/** The result that asks for leave. Null when the user has allowed exactly this change, which uses the leave up. */
export async function askForLeave(
  { permissions, rootDir }: Workspace,
  { approvedStateChange }: { readonly approvedStateChange?: unknown },
  { action, targetPath, details, label, what, where, question, approvalPreview, pendingTask }: Change,
): Promise<ToolResult | null> {
  const scope = shortDigest(JSON.stringify({ targetPath, ...details }));
  const permission: PermissionRequest = { action, risk: 'state_change', domain: 'local', scope, label };
  if (approvedStateChange === true || (await permissions.hasPermissionGrant(permission))) return null;
  return {
    ...failed('permission_required', question),
    ...(approvalPreview && { approvalPreview }),
    permission,
    subject: { what, where: folderInWords(rootDir, where), toWhom: [] },
    pendingTask,
  };
}

/** A folder in words. The agent's own lies where nobody looks, under a long name. */
function folderInWords(rootDir: string, folder: string): string {
  const own = resolve(rootDir, 'workspace');
  if (!isWithin(own, folder)) return folder;
  return [`${BRAND_NAME} workspace`, relative(own, folder)].filter(Boolean).join(sep);
}
