import type {
  AddressFocus,
  AssistantOperations,
  BrowserTaskOperations,
  Keyboard,
} from '../../../contracts/tabs/beside-tasks/operations.ts';
import { feature } from '../../feature.ts';
import type { ControllerArea } from '../../page-parts.ts';
import { createAddressFocus } from './address-focus.ts';
import { createChatPane, wireChatButtons } from './chat-pane.ts';
import { listenForEscape } from './escape.ts';
import { listenForExecutions } from './execution-events.ts';
import { createKeyboard } from './keyboard.ts';
import { openCommandUrl, openContextLink, routeClicks } from './link-routing.ts';
import { createPageOwnership } from './page-ownership.ts';
import { createSignIn } from './sign-in.ts';
import { createSplit } from './split.ts';
import { createTeachingEntry, wireTeaching } from './teaching.ts';
import { createBrowserWorkspace } from './workspace.ts';

export interface TabsBesideTasksParts {
  readonly browserTasks: BrowserTaskOperations;
  readonly assistant: AssistantOperations;
  readonly addressFocus: AddressFocus;
  readonly keyboard: Keyboard;
}

export const tabsBesideTasksArea: ControllerArea<TabsBesideTasksParts> = {
  parts: {
    browserTasks: (page) =>
      Object.freeze<BrowserTaskOperations>({
        ...createBrowserWorkspace(page),
        ...createSignIn(page),
        ...createSplit(page),
        ...createTeachingEntry(page),
        openCommandUrl: (url, browserMode) => openCommandUrl(page, url, browserMode),
        openContextLink: (link) => openContextLink(page, link),
        openLoginForExecution: (execution, title) => page.turns.openLoginForExecution(execution, title),
        prepareBrowserForResult: (result) => page.turns.prepareBrowserForResult(result),
        openExternalAuthorizationUrl: (url) => page.turns.openExternalAuthorizationUrl(url),
      }),
    assistant: (page) =>
      Object.freeze({ ...page.pageChat, ...createPageOwnership(page), ...createChatPane(page) }),
    addressFocus: createAddressFocus,
    keyboard: createKeyboard,
  },
  atStart: ['addressFocus', 'keyboard'],
  overlays: () => ({ closeToolbarPopovers: () => feature('pageCover').dismissPopovers() }),
  start(page) {
    routeClicks(page);
    wireChatButtons(page);
    wireTeaching(page);
    if (page.document.isInternal) return;
    listenForEscape(page);
    listenForExecutions(page);
  },
};
