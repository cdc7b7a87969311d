export { readWorkspaceFile } from './read-files.ts';
export { resolveWorkspacePath, type WorkspaceSettings } from './workspace-path.ts';
