import type { PageChatOperations } from '../../contracts/tabs/beside-tasks/operations.ts';
import { standIn } from '../../page/inert-api.ts';
import type { ControllerArea } from '../page-parts.ts';

export interface AskParts {
  readonly pageChat: PageChatOperations;
}

export const askArea: ControllerArea<AskParts> = {
  parts: {
    pageChat({ stores: { browser } }) {
      const activate = (pageId: string | null) => void browser.patch({ activeBrowserViewId: pageId });
      return standIn<PageChatOperations>('pageChat', {
        hasPanel: () => false,
        renderBrowserAssistantPanel: () => undefined,
        pageChatUrl: () => '',
        showPageChat: () => undefined,
        updateAssistantDockVisibility: () => undefined,
        activateTaskConversationView: activate,
        activateBrowserAssistantThread: activate,
        carryPageChatTo: () => false,
        saveBrowserAssistantThread: () => undefined,
        restoreBrowserAssistantThread: () => undefined,
        releasePageChat: () => '',
        reopenPageChat: () => undefined,
        askPageChat: () => undefined,
        restoreBrowserAssistantWidthPreference: () => undefined,
      });
    },
  },
};
