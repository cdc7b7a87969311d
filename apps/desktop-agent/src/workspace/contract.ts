export { readWorkspaceFile } from './read-files.ts';
export type { Workspace } from './tool-results.ts';
export { resolveWorkspacePath, type WorkspaceSettings } from './workspace-path.ts';
export { createWorkspaceFile } from './write-files.ts';
