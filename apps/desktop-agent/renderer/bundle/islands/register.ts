import { pageLifetime } from '../core/page-lifetime.ts';
import { registerFeature } from '../core/registry.ts';
import { ISLAND_MOUNT_TABLE } from './island-table.ts';
import { mountIslands } from './mount-islands.tsx';
import { releaseWorkspaceView, workspaceView } from './workspace-view.ts';

const lifetime = pageLifetime.create(window);

registerFeature('workspaceView', workspaceView);
lifetime.add(releaseWorkspaceView);
lifetime.add(mountIslands(document, ISLAND_MOUNT_TABLE));
