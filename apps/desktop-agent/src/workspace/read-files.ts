// The tools that only look: at a file, into a folder, for a text.
import type { Dirent } from 'node:fs';
import { lstat, readdir, readFile } from 'node:fs/promises';
import { basename, join, matchesGlob } from 'node:path';

import { textOf } from '#shared/checks.ts';
import { codedError, errorCode } from '#shared/coded-error.ts';
import { commandErrorMessage, executeFile } from './commands/run-program.ts';
import { answering, failed, localEvidence, type ToolInputs, type ToolResult } from './tool-results.ts';
import { resolveOperationPath, type WorkspaceSettings } from './workspace-path.ts';

export const MAX_FILE_BYTES = 2 * 1024 * 1024;
const MAX_DIRECTORY_ENTRIES = 500;
const DEEPEST_FOLDER = 8;
const MOST_MATCHES = 500;

export async function readTextBytes(settings: WorkspaceSettings, parameters: ToolInputs) {
  const { path } = await resolveOperationPath(parameters, settings);
  const file = await lstat(path);
  if (!file.isFile()) throw codedError('workspace_target_not_file', 'Choose a regular file to read.');
  if (file.size > MAX_FILE_BYTES) {
    throw codedError(
      'workspace_file_too_large',
      'Files larger than 2 MB are not read into the agent context.',
    );
  }
  const bytes = await readFile(path);
  if (bytes.includes(0))
    throw codedError('workspace_binary_file', 'Binary files are not read into the agent context.');
  return { path, bytes };
}

export function readWorkspaceFile(settings: WorkspaceSettings, parameters: ToolInputs): Promise<ToolResult> {
  return answering('workspace_read_failed', async () => {
    const { path, bytes } = await readTextBytes(settings, parameters);
    const content = bytes.toString();
    const evidenceCache = localEvidence('workspace_read_file', path, 'File read');
    return {
      ok: true,
      path,
      bytes: Buffer.byteLength(content),
      content,
      message: `Read ${path}.`,
      evidenceCache,
    };
  });
}

export function listWorkspaceDirectory(
  settings: WorkspaceSettings,
  parameters: ToolInputs,
): Promise<ToolResult> {
  return answering('workspace_list_failed', async () => {
    const { path } = await resolveOperationPath(parameters, settings);
    if (!(await lstat(path)).isDirectory())
      return failed('workspace_target_not_directory', 'Choose a directory to list.');
    const entries = [];
    for await (const entry of walk(path, '', parameters.recursive === true ? DEEPEST_FOLDER : 0)) {
      if (entries.push(entry) === MAX_DIRECTORY_ENTRIES) break;
    }
    const output = entries.map((entry) => `${entry.type}\t${entry.path}`).join('\n');
    return {
      ok: true,
      path,
      entries,
      truncated: entries.length === MAX_DIRECTORY_ENTRIES,
      output,
      message: output || `The directory is empty: ${path}`,
      evidenceCache: localEvidence('workspace_list_directory', path, `${entries.length} entries listed`),
    };
  });
}

/** Goes through a folder, depth first, and never through a link. */
async function* walk(
  folder: string,
  prefix: string,
  levels: number,
  isOpen = (_name: string) => true,
): AsyncGenerator<{ path: string; type: string }> {
  const children = await readdir(folder, { withFileTypes: true });
  for (const child of children.sort((one, other) => one.name.localeCompare(other.name))) {
    const path = prefix + child.name;
    yield { path, type: typeOf(child) };
    if (child.isDirectory() && levels > 0 && isOpen(child.name))
      yield* walk(join(folder, child.name), `${path}/`, levels - 1, isOpen);
  }
}

function typeOf(entry: Dirent): string {
  if (entry.isDirectory()) return 'directory';
  if (entry.isSymbolicLink()) return 'symlink';
  return entry.isFile() ? 'file' : 'other';
}

export async function searchWorkspaceFiles(
  settings: WorkspaceSettings,
  parameters: ToolInputs,
): Promise<ToolResult> {
  const query = textOf(parameters.query);
  if (!query || query.length > 512 || query.includes('\0')) {
    return failed('workspace_search_invalid', 'Provide a literal search query of at most 512 characters.');
  }
  return answering('workspace_path_invalid', async () => {
    const { path, root } = await resolveOperationPath(parameters, settings);
    const glob = textOf(parameters.glob).trim().slice(0, 500);
    const options = [
      '--fixed-strings',
      '--line-number',
      '--column',
      '--color',
      'never',
      '--max-count',
      '100',
    ];
    const args = [...options, ...(glob ? ['--glob', glob] : []), '--', query, path];
    const found = await executeFile('rg', args, root, settings).catch(async (error) => {
      const isNothingFound = errorCode(error) === '1';
      if (isNothingFound) return { output: '' };
      // Few people have the program.
      if (errorCode(error) === 'workspace_command_unavailable') {
        return { output: (await matchingLines(query, path, glob)).join('\n') };
      }
      throw codedError('workspace_search_failed', commandErrorMessage(error, 'Workspace search failed.'));
    });
    const lines = found.output.split('\n').filter(Boolean);
    const matches = lines.slice(0, MOST_MATCHES);
    const output = matches.join('\n');
    return {
      ok: true,
      path,
      matches,
      output,
      truncated: lines.length > MOST_MATCHES,
      message: output || 'No matching text was found.',
      evidenceCache: localEvidence('workspace_search_files', path, `${matches.length} matches found`),
    };
  });
}

const MOST_IN_FILE = 100;
const LONGEST_SEARCH_MS = 20_000;

/** The lines with a text, told as `rg` tells them, from the files that it would look into. */
async function matchingLines(query: string, path: string, glob: string): Promise<string[]> {
  const isSeen = (name: string) => !name.startsWith('.') && name !== 'node_modules';
  const isMeant = (name: string) => !glob || matchesGlob(glob.includes('/') ? name : basename(name), glob);
  const end = Date.now() + LONGEST_SEARCH_MS;
  if ((await lstat(path)).isFile()) return linesIn(path);
  const found: string[] = [];
  for await (const { path: name, type } of walk(path, '', DEEPEST_FOLDER, isSeen)) {
    if (Date.now() > end)
      throw codedError('workspace_search_failed', 'Workspace search failed. It took too long.');
    if (type === 'file' && isSeen(basename(name)) && isMeant(name))
      found.push(...(await linesIn(join(path, name))));
    if (found.length > MOST_MATCHES) break;
  }
  return found;

  async function linesIn(file: string): Promise<string[]> {
    if ((await lstat(file)).size > MAX_FILE_BYTES) return [];
    const text = await readFile(file, 'utf8').catch(() => '');
    if (text.includes('\0')) return [];
    const lines = text.split(/\r?\n/).flatMap((line, index) => {
      const at = line.indexOf(query);
      return at < 0 ? [] : `${file}:${index + 1}:${Buffer.byteLength(line.slice(0, at)) + 1}:${line}`;
    });
    return lines.slice(0, MOST_IN_FILE);
  }
}
