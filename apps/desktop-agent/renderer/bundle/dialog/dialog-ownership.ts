import type { DialogOwner, OrvanDialogFeature } from '../../contracts/core/orvan-dialog.ts';

const PLACES_WITHOUT_PAGE = new Set<string | undefined>(['home', 'workspace']);

export const createDialogOwnership: OrvanDialogFeature['createOwnership'] = ({
  currentDocument,
  onVisibility,
}) => {
  let isActive = false;
  let owner: DialogOwner | null = null;
  let isVisible = false;

  function isInFront(): boolean {
    if (!isActive || !owner) return isActive;
    const shown = currentDocument();
    return shown.browserViewId === owner.browserViewId && !PLACES_WITHOUT_PAGE.has(shown.documentKind);
  }

  function sync(): void {
    const next = isInFront();
    if (next === isVisible) return;
    isVisible = next;
    onVisibility(isVisible);
  }

  return Object.freeze({
    open(given: DialogOwner | null = null) {
      isActive = true;
      owner = given;
      sync();
    },
    close() {
      isActive = false;
      owner = null;
      sync();
    },
    sync,
    isVisible: () => isVisible,
  });
};
