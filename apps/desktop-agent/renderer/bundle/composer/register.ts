/*
 * Sets up the composer as it loads: the add menu, attachments, layout and task starter are
 * registered as features.
 */
import { pageLifetime } from '../core/page-lifetime.ts';
import { registerFeature } from '../core/registry.ts';
import { mountComposerAddMenu } from './add-menu.tsx';
import { composerLayout } from './composer-layout.ts';
import { takeDroppedFiles } from './file-drop.ts';
import { chatAttachments } from './page-attachments.ts';
import { createTaskStarter } from './task-starter-feature.tsx';

registerFeature('composerAddMenu', mountComposerAddMenu(document));
registerFeature('chatAttachments', chatAttachments);
registerFeature('composerLayout', composerLayout);
registerFeature('taskStarter', createTaskStarter(document.getElementById('task-starter-root')));
// Dropped files go to the same chatAttachments object that is registered above, and the drop
// handling is tied to the page's lifetime.
pageLifetime.create(window).add(takeDroppedFiles(document, chatAttachments));
