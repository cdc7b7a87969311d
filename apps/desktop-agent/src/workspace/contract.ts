export { resolveWorkspacePath } from './workspace-path.ts';
