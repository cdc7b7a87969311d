import type {
  DialogOperations,
  DocumentOperations,
  WorkspaceNavigationOperations,
} from '../../contracts/core/operations.ts';
import type { Disposer, PageLifetime } from '../../contracts/core/page-lifetime.ts';
import type { PageStores } from '../../contracts/page-stores.ts';
import { feature } from '../feature.ts';
import { showCommittedDocument } from '../navigation/committed-document.ts';
import { listenForDocumentActions } from '../navigation/document-actions.ts';
import { createDocumentOperations } from '../navigation/internal-documents.ts';
import { createNavigation } from '../navigation/navigation.ts';
import type { ControllerArea } from '../page-parts.ts';
import { createDialogs } from './dialogs.ts';
import { showHostNotices } from './host-notices.ts';
import { type InternalDocument, readInternalDocument } from './internal-document.ts';
import { keepKeyboard } from './keep-keyboard.ts';
import { createPageStores } from './page-stores.ts';
import { createPageTimeouts } from './page-timeouts.ts';
import { letCaretRest } from './resting-caret.ts';
import { dropStrayPresses } from './second-press.ts';
import { showPlatform } from './window-classes.ts';

export interface GroundParts {
  readonly document: InternalDocument;
  readonly lifetime: PageLifetime;
  /** A timer that ends with the page. */
  readonly schedulePageTimeout: (callback: () => void, delay: number) => Disposer;
  readonly stores: PageStores;
  readonly moves: ReturnType<typeof createNavigation>;
  readonly navigation: WorkspaceNavigationOperations;
  readonly documents: DocumentOperations;
  readonly dialogs: DialogOperations;
  /** Lets no message field take the letters that are typed beside it, until something here has the keyboard again. */
  readonly forgetMessageField: () => void;
}

/** What every area stands on: the page's lifetime, its state, and the moves between its screens. */
export const groundArea: ControllerArea<GroundParts> = {
  parts: {
    document: () => readInternalDocument(location.search),
    lifetime: () => feature('pageLifetime').create(window),
    schedulePageTimeout: (page) => createPageTimeouts(page.lifetime),
    stores: createPageStores,
    moves: createNavigation,
    navigation: (page) => page.moves.navigation,
    documents: createDocumentOperations,
    dialogs: createDialogs,
    forgetMessageField: (page) => keepKeyboard(document, page.lifetime),
  },
  atStart: ['document', 'moves'],
  start(page) {
    const { lifetime, stores } = page;
    showPlatform(document.documentElement, window.orvanBrowser?.platform, lifetime);
    letCaretRest(lifetime);
    dropStrayPresses(lifetime);
    // Made now, for it sees to the keyboard from then on.
    void page.forgetMessageField;
    lifetime.add(showHostNotices());
    lifetime.add(feature('homeActivity').start({ apiRequest: window.OrvanApi.request }));
    feature('workspaceView').configureState(stores.workspace);
    lifetime.add(showCommittedDocument(stores));
    listenForDocumentActions(page);
  },
};
