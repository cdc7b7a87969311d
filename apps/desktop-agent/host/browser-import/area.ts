import { homedir } from 'node:os';

import type { Host, HostArea } from '../area.ts';
import { createDocumentBoundImport } from '../bridge/document-bound-import.ts';
import { createSafariFolderImport } from './safari-folder-import.ts';

export function create({ bridge, profile, settings, shell }: Host): HostArea {
  const isAvailable = process.platform === 'darwin' && !settings.isMacAppStore;
  const safari = createSafariFolderImport({
    isAvailable,
    home: homedir(),
    activeProfileRoot: () => (profile.activeLocalProfileId ? profile.activeProfileRoot() : undefined),
    dialogs: shell.dialogs,
  });

  return {
    connect() {
      const choose = createDocumentBoundImport(() => isAvailable, safari.choose);
      bridge.mainIpc.handleForCaller('orvan-browser-import:choose-safari-folder', (caller) => choose(caller));
    },
    answers: { 'orvan-safari-import:request': safari.answer },
  };
}
