/*
 * Names the parts that make up Ask, says how each is created, and connects them to the page when
 * the area starts. `pageChat` is the face the rest of the page uses: it lays a few operations over
 * those of the session and passes them on to the menu, panel, dock and composer. Reports about a
 * running agent go the other way, from the host into the thread of the turn concerned.
 */
import type { AskOperations } from '../../contracts/ask/operations.ts';
import type { AskSession } from '../../contracts/ask/session.ts';
import { sendPageEvent } from '../../page/utilities/page-events.ts';
import { feature } from '../feature.ts';
import type { ControllerArea, PageParts } from '../page-parts.ts';
import { type ChatMenu, createChatMenu } from './chat-menu.ts';
import { type AskComposer, createAskComposer } from './composer.ts';
import { type AskDock, createAskDock } from './dock.ts';
import { startFloatingAsk } from './floating/floating-ask.ts';
import { openAskForCurrentPage } from './open-ask.ts';
import { createPaneResize } from './pane-resize.ts';
import { type AskPanel, createAskPanel } from './panel.ts';
import { type AskSuggestions, createAskSuggestions } from './suggestions.ts';
import { offerWebsiteActions } from './website-actions.ts';

export interface AskParts {
  readonly pageChat: AskOperations;
  readonly askSession: AskSession;
  readonly askPanel: AskPanel;
  readonly askComposer: AskComposer;
  readonly askDock: AskDock;
  readonly askSuggestions: AskSuggestions;
  readonly chatMenu: ChatMenu;
}

export const askArea: ControllerArea<AskParts> = {
  parts: {
    pageChat: createPageChat,
    // The feature is looked up when the session is created, not when this module loads.
    askSession: (page) => feature('browserAssistantSession').create(page),
    askPanel: createAskPanel,
    askComposer: createAskComposer,
    askDock: createAskDock,
    askSuggestions: createAskSuggestions,
    chatMenu: createChatMenu,
  },
  atStart: ['askPanel', 'askDock', 'chatMenu'],
  start(page) {
    page.lifetime.add(feature('browserAskControl').setHandler(() => openAskForCurrentPage(page)));
    followAgent(page);
    offerWebsiteActions(page);
    // Internal pages go without the floating Ask; the handler, agent reports and website actions
    // above are set up for them as well.
    if (!page.document.isInternal) startFloatingAsk(page);
  },
};

function createPageChat(page: PageParts): AskOperations {
  const session = page.askSession;
  const { threads } = session;
  // The session is spread first, so an operation below wins over one of the same name there.
  return Object.freeze<AskOperations>({
    ...session,
    // The default is worked out at each call, so without an argument it means the view on screen
    // at that moment.
    askTask: (viewId = session.viewId()) => threads.get(viewId).task,
    // `page.chatMenu` is read only when this is called. The menu in turn calls
    // `pageChat.focusComposer()`, so reading either during creation would make the order of the
    // two matter.
    startWebsiteThread: () => page.chatMenu.startWebsiteThread(),
    rememberPanelOpen: (open) => threads.patch(session.viewId(), { open }),
    showStreamedText: (turn, streamingText) => threads.updateTurn(turn, { streamingText }),
    renderBrowserAssistantPanel: () => page.askPanel.render(),
    updateAssistantDockVisibility: () => page.askDock.update(),
    askPageChat: (text) => void page.askComposer.send(text),
    focusComposer() {
      page.askPanel.field?.focus({ preventScroll: true });
      // Sent even when the panel has no field to focus.
      sendPageEvent('ask-composer-wanted');
    },
    restoreBrowserAssistantWidthPreference: createPaneResize(page).restore,
  });
}

/** Notes in which page the agent of a turn acts, and how far it has got. */
function followAgent({ askSession: { threads }, lifetime }: PageParts): void {
  // The task and turn ids in the report choose the turn to update, not whichever thread is on
  // screen. Outside the desktop host there is no `orvanBrowser`, and `stop` stays undefined.
  const stop = window.orvanBrowser?.onExecution?.(({ taskId, turnId, id, progress, surfaceId }) =>
    threads.updateTurn(
      { id: taskId, lastTurnId: turnId },
      { browserState: { id, progress, isApplyingApproval: surfaceId === 'approval' } },
    ),
  );
  if (stop) lifetime.add(stop);
}
