import type { DialogOperations } from '../../contracts/core/operations.ts';
import type { DialogResult } from '../../contracts/core/orvan-dialog.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

const NOT_ANSWERED: DialogResult = {
  confirmed: false,
  value: '',
  values: {},
  choices: [],
  optionChecked: false,
  color: '',
};

/** Asks in the product's dialog. A question that belongs to a page is only there while that page is on screen. */
export function createDialogs({ stores: { browser, workspace }, lifetime }: PageParts): DialogOperations {
  const dialog = feature('orvanDialog');
  let settle: ((answer: DialogResult) => void) | undefined;

  const ownership = dialog.createOwnership({
    currentDocument: () => ({
      browserViewId: browser.snapshot().activeBrowserViewId ?? undefined,
      documentKind: workspace.snapshot().selectedTabDocumentKind,
    }),
    onVisibility: dialog.setVisible,
  });

  function close(answer: DialogResult): void {
    const waiting = settle;
    if (!waiting) return;
    settle = undefined;
    dialog.close();
    ownership.close();
    waiting(answer);
  }

  const openOrvanDialog: DialogOperations['openOrvanDialog'] = (options) => {
    close(NOT_ANSWERED);
    return new Promise((resolve) => {
      dialog.open({
        ...options,
        onConfirm: (answer) => ownership.isVisible() && close(answer),
        onCancel: () => close(NOT_ANSWERED),
      });
      settle = resolve;
      ownership.open(options.owner);
    });
  };

  for (const store of [browser, workspace]) lifetime.add(store.subscribe(ownership.sync));
  return Object.freeze<DialogOperations>({
    openOrvanDialog,
    confirmOrvanAction: async (options) => (await openOrvanDialog(options)).confirmed,
  });
}
