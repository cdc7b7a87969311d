export { readWorkspaceFile } from './read-files.ts';
export { resolveWorkspacePath } from './workspace-path.ts';
