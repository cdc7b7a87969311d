// The tools that change a text file. The user allows one text in one place: leave for it covers no other.
import { isUtf8 } from 'node:buffer';
import { lstat, mkdir, readFile, realpath, writeFile } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';

import { sha256 } from '#common/sha256.ts';
import { atomicWrite } from '#common/storage/atomic-write.ts';
import { createFileQueue } from '#common/storage/file-queue.ts';
import { storageTrouble } from '#common/storage/storage-trouble.ts';
import { BRAND_NAME } from '#shared/brand-config.ts';
import { type JsonRecord, textOf } from '#shared/checks.ts';
import { codedError, errorCode, errorMessage } from '#shared/coded-error.ts';
import type { ApprovableId } from '#shared/turns/action-definitions.ts';
import { inTrueOrder } from '../turns/approvals/proposal-subject.ts';
import { changedLines } from './changed-lines.ts';
import { MAX_FILE_BYTES, readTextBytes } from './read-files.ts';
import {
  answering,
  askForLeave,
  askToReplace,
  failed,
  localEvidence,
  type ToolInputs,
  type ToolResult,
  type Workspace,
} from './tool-results.ts';
import {
  isElsewhere,
  isWithin,
  refuseGitMetadata,
  resolveOperationPath,
  type WorkspacePath,
} from './workspace-path.ts';

const changes = createFileQueue();

/** Kinds of files that can't be written as plain text: programs refuse one that holds that. */
const NO_TEXT =
  /\.(?:docx?|xlsx?|pptx?|od[tsp]|pdf|epub|zip|gz|7z|png|jpe?g|gif|webp|heic|mp[34]|wav|sqlite|db|exe)$/i;

/** The action `create_workspace_file`. */
export async function createWorkspaceFile(workspace: Workspace, parameters: ToolInputs): Promise<ToolResult> {
  const action = 'create_workspace_file';
  const { cwd: _, ...own } = parameters;
  const text = withoutCodeFence(textOf(own.content), textOf(own.path));
  const create = () => writeTextFile(workspace, { ...own, action }, action, text);
  const result: ToolResult = { ...(await inTurn(workspace, own, create)), action };
  const isOffered =
    result.reason === 'workspace_path_not_allowed' && (await isElsewhere(textOf(own.path), workspace));
  if (!isOffered) return result;
  // A yes agrees to the agent's own folder, not to the one that was just refused.
  const pendingTask: JsonRecord = { ...own, action, path: basename(textOf(own.path)) };
  return { ...result, needsUserInput: true, pendingTask };
}

/**
 * Changes a file after all earlier changes, so that each sees what the last one has left there and two that come at
 * once don't overwrite each other.
 */
async function inTurn(
  workspace: Workspace,
  parameters: ToolInputs,
  change: () => Promise<ToolResult>,
): Promise<ToolResult> {
  const place = await resolveOperationPath(parameters, workspace).catch(() => null);
  return place ? changes.run(place.path, change) : change();
}

/**
 * A file's text without a code block around it. Models put a table, a program or a whole document into one, which is no
 * part of the file.
 */
function withoutCodeFence(text: string, path: string): string {
  const [first = '', ...rest] = text.trim().split('\n');
  const isFenced =
    /^```[^`]*$/.test(first) && rest.findIndex((line) => line.startsWith('```')) === rest.length - 1;
  const isOfMarkdown = /\.(md|markdown)$/i.test(path) && !/^```(md|markdown)\s*$/i.test(first);
  if (!isFenced || rest.length === 0 || isOfMarkdown) return text;
  return `${rest.slice(0, -1).join('\n')}\n`;
}

export function writeWorkspaceFile(workspace: Workspace, parameters: ToolInputs): Promise<ToolResult> {
  const write = () =>
    writeTextFile(workspace, parameters, 'workspace_write_file', textOf(parameters.content));
  return inTurn(workspace, parameters, write);
}

export async function applyWorkspacePatch(workspace: Workspace, parameters: ToolInputs): Promise<ToolResult> {
  const expected = textOf(parameters.expected);
  if (!expected)
    return failed('workspace_patch_expected_required', 'Provide the exact existing text to replace.');
  const patch = async () => {
    const { bytes } = await readTextBytes(workspace, parameters);
    if (!isUtf8(bytes)) {
      return failed('workspace_file_not_utf8', 'This file is not UTF-8 text, and a patch would damage it.');
    }
    const original = bytes.toString();
    const pieces = original.split(withLineEndsOf(original, expected));
    const replaceAll = parameters.replace_all === true || parameters.replaceAll === true;
    if (pieces.length === 1) {
      const message = 'The expected text was not found; inspect the current file and plan a new patch.';
      return failed('workspace_patch_no_match', message);
    }
    if (pieces.length > 2 && !replaceAll) {
      const message =
        'The expected text appears more than once; provide more context or explicitly replace all matches.';
      return failed('workspace_patch_ambiguous', message);
    }
    const replacement = textOf(parameters.replacement);
    const patched = pieces.join(
      expected.includes('\r') ? replacement : withLineEndsOf(original, replacement),
    );
    const details = { originalHash: sha256(original), replaceAll };
    return writeTextFile(
      workspace,
      { ...parameters, overwrite: true },
      'workspace_apply_patch',
      patched,
      details,
    );
  };
  return inTurn(workspace, parameters, () => answering('workspace_read_failed', patch));
}

async function writeTextFile(
  workspace: Workspace,
  parameters: ToolInputs,
  action: ApprovableId,
  written: string,
  details?: object,
): Promise<ToolResult> {
  if (Buffer.byteLength(written) > MAX_FILE_BYTES)
    return failed('workspace_file_too_large', 'File content must be 2 MB or smaller.');
  return answering('workspace_path_invalid', async () => {
    const target = await asShown(await resolveOperationPath(parameters, workspace));
    const { path } = target;
    const [kind] = NO_TEXT.exec(path) ?? [];
    if (kind) {
      const message = `Only text can be written, and no program could open it as a ${kind} file. Save it as .txt, .md, .csv or .html instead.`;
      return failed('workspace_file_not_text', message);
    }
    const overwritten = await existsAsFile(path);
    if (overwritten && parameters.overwrite !== true) {
      return askToReplace(`The file already exists: ${path}`, { ...parameters, overwrite: true });
    }
    const name = basename(path);
    const original = overwritten ? await textOfFile(path) : null;
    if (overwritten && original === null && written.includes('\ufffd')) {
      const message = 'This file is not UTF-8 text. Written back as it was read, it would lose letters.';
      return failed('workspace_file_not_utf8', message);
    }
    const kept = original === null ? written : withLineEndsOf(original, written);
    // Whoever changes nothing but the line ends means to change them.
    const content = kept === original ? written : kept;
    const asked = await askForLeave(workspace, parameters, {
      action,
      targetPath: path,
      details: {
        contentHash: sha256(content),
        overwrite: overwritten,
        // Leave to change a text covers no other that has taken its place.
        ...(original !== null && { originalHash: sha256(original) }),
        ...details,
      },
      label: `${overwritten ? 'Replace' : 'Create'} ${name}`,
      what: `${overwritten ? 'Change' : 'Create'} ${name}`,
      where: dirname(path),
      question: `Review and approve ${overwritten ? 'replacing' : 'creating'} ${path}.`,
      approvalPreview: {
        kind: 'text_file',
        name,
        text: content,
        ...(original !== null && { changes: changedLines(original, content) }),
      },
      pendingTask: { ...parameters, path },
    });
    if (asked) return asked;
    await writeInside(target, content);
    return {
      ok: true,
      path,
      bytes: Buffer.byteLength(content),
      overwritten,
      verified: true,
      message: `${overwritten ? 'Updated' : 'Created'} ${path}.`,
      evidenceCache: localEvidence(action, path, overwritten ? 'File updated' : 'File created'),
    };
  });
}

/**
 * The path of a file as it is shown for approval. A new one gets that name, without signs that turn letters
 * around.
 */
async function asShown({ path, root }: WorkspacePath): Promise<WorkspacePath> {
  const exists = await lstat(path).catch(() => null);
  return { root, path: exists ? path : join(dirname(path), inTrueOrder(basename(path))) };
}

/**
 * A text with the line ends of the file that it goes into. Models write "\n" also where they have read "\r\n", and each
 * line of the file would count as changed.
 */
function withLineEndsOf(original: string, text: string): string {
  const isOfWindows = original.includes('\r\n') && !/(?<!\r)\n/.test(original);
  return isOfWindows && !text.includes('\r') ? text.replaceAll('\n', '\r\n') : text;
}

/** The text of a file; null for one that is too large or no text. */
async function textOfFile(path: string): Promise<string | null> {
  if ((await lstat(path)).size > MAX_FILE_BYTES) return null;
  const bytes = await readFile(path);
  return isUtf8(bytes) && !bytes.includes(0) ? bytes.toString() : null;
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

/**
 * Replaces the file in one step, and leaves it to whoever could read or run it before. Its folders are looked at once more, for they may
 * have been exchanged meanwhile.
 */
export async function writeInside(
  { path, root }: WorkspacePath,
  content: string | Uint8Array,
): Promise<void> {
  try {
    await mkdir(dirname(path), { recursive: true });
    const [realRoot, folder] = [await realpath(root), await realpath(dirname(path))];
    refuseGitMetadata(realRoot, folder);
    if (isWithin(realRoot, folder)) {
      const replaced = await lstat(path).catch(() => null);
      if (!replaced?.isFile()) return await atomicWrite(path, content, 'usual');
      return await atomicWrite(path, content, replaced).catch((error) => {
        // A file that belongs to others can't be given to them anew, only written into.
        if (errorCode(error) !== 'EPERM') throw error;
        return writeFile(path, content);
      });
    }
  } catch (error) {
    throw codedError('workspace_write_failed', storageTrouble(error) ?? errorMessage(error), {
      cause: error,
    });
  }
  throw codedError('workspace_path_not_allowed', 'The destination escaped the allowed workspace folder.');
}
