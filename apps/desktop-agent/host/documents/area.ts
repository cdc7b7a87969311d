import { listDocuments, resolveDocumentFile } from '#common/documents/saved-files.ts';
import type { PageView } from '#shell/types/index.ts';
import type { AreaPreferences } from '../app/preferences/preference-keys.ts';
import type { Host, HostArea } from '../area.ts';
import { downloadsFolder } from '../downloads/contract.ts';
import type { Documents } from './contract.ts';
import { createDocumentFileActions, createWrittenFileActions } from './file-actions.ts';
import { createDocumentUploadReviewFactory } from './review-window.ts';
import { answerUploadChannels } from './upload-channels.ts';
import { documentUploadClickInterceptor } from './upload-clicks.in-page.ts';
import { createDocumentUploadController } from './upload-controller.ts';

export const preferences = { switches: { documentUploadEnabled: true } } satisfies AreaPreferences;

const RUNTIME_WAIT_MS = 30_000;

export function create({ areas, bridge, shell, profile, theme, preferences }: Host): HostArea<Documents> {
  const profileRoot = profile.activeProfileRoot;
  const enabled = () =>
    preferences.isEnabled('formAssistanceEnabled') && preferences.isEnabled('documentUploadEnabled');

  const controller = createDocumentUploadController({
    enabled,
    list: listDocuments,
    resolve: resolveDocumentFile,
    createReview: createDocumentUploadReviewFactory(shell, theme),
    async inspect(evidence) {
      const reply = await bridge.posts.callRuntimeResponse(
        '/api/documents/inspect-form',
        evidence,
        RUNTIME_WAIT_MS,
      );
      if (!reply) throw new Error('The local document service is unavailable.');
      return reply.inspection;
    },
    async preview(bytes, mime) {
      const content = bytes.toString('base64');
      if (mime.startsWith('image/')) return { preview: `data:${mime};base64,${content}` };
      const reply = await bridge.posts.callRuntimeResponse(
        '/api/documents/preview',
        { mime, content },
        RUNTIME_WAIT_MS,
      );
      return reply?.shown ?? {};
    },
  });

  const actOnFile = createDocumentFileActions({
    profileRoot,
    openFile: (path) => shell.system.openFile(path),
    saveFile: (options) => shell.dialogs.saveFile(options),
    downloadsDir: () => downloadsFolder(),
    recordDownload: (copy) => areas.downloads.recordDirectDownload(copy),
  });

  const actOnWrittenFile = createWrittenFileActions({
    profileRoot,
    openFile: (path) => shell.system.openFile(path),
    showInFolder: (path) => shell.system.showInFolder(path),
  });

  function windowShowing(view: PageView) {
    const { workspace } = areas.windows;
    const tab = areas.tabs.forView(view);
    const isShown = tab && !tab.incognito && workspace.isSelectedInOwningWindow(tab.id);
    return isShown ? workspace.hostWindowOf(tab.id) : undefined;
  }

  return {
    service: Object.freeze({ cancelUpload: () => controller.cancel() }),
    connect() {
      bridge.mainIpc.handle('orvan-documents:file', (_caller, request) =>
        actOnFile(request, areas.windows.workspace.current),
      );
      bridge.mainIpc.handle('orvan-documents:written-file', (_caller, request) => actOnWrittenFile(request));
      answerUploadChannels(shell.messages, { controller, enabled, profileRoot, windowShowing });
      areas.tabs.addPageScript({
        world: 'isolated',
        frames: 'main',
        source: String(documentUploadClickInterceptor),
      });
      areas.tabs.listen({
        created: ({ view }) =>
          void view.on('navigation-started', ({ mainFrame, inPage }) => {
            if (mainFrame && !inPage) controller.cancel(view);
          }),
        removed: ({ view }) => controller.cancel(view),
        visited: controller.cancelIfStale,
        shown: controller.cancelIfStale,
        hidden: controller.cancelIfStale,
      });
    },
  };
}
