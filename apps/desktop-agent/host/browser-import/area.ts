import { homedir } from 'node:os';

import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { createDocumentBoundImport } from '../bridge/document-bound-import.ts';
import { normalizePendingBrowserSetup } from './pending-browser-setup.ts';
import { createSafariFolderImport } from './safari-folder-import.ts';

export const preferences = {
  texts: { pendingBrowserSetup: { accept: normalizePendingBrowserSetup, announced: true } },
} satisfies AreaPreferences;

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
