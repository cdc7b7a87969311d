import { BookmarkPlus } from 'lucide-preact';
import type {
  BrowserSaveAppFeature,
  SaveAppButtonState,
  SaveAppPage,
} from '../../../../contracts/tabs/chrome/toolbar.ts';
import { Button } from '../../../core/controls/button.tsx';
import { mountStore } from '../../../core/mount.tsx';

const WHAT_IS_SAVED = new Map([
  ['gmail', 'Gmail account'],
  ['slack', 'Slack workspace'],
]);

export function createSaveAppButton(): BrowserSaveAppFeature {
  const button = mountStore('browser-save-app-root', saveAppState({}), (state) => (
    <BrowserSaveAppButton {...state} />
  ));
  let save: (() => unknown) | undefined;
  return Object.freeze<BrowserSaveAppFeature>({
    configure({ onClick }) {
      save = onClick;
    },
    setPage: (page) => void button.replace({ ...saveAppState(page), onClick: () => save?.() }),
    setBusy: (busy) => void button.patch({ busy }),
    render: (state) => void button.replace(state),
  });
}

function saveAppState(page: SaveAppPage): SaveAppButtonState {
  const { savedApp, needsSpaceAssignment, destinationName = 'General', serviceKey = '' } = page;
  const isKept = page.utilityOwned || (page.accountAware ? page.savedAccount : savedApp);
  const saved = Boolean(isKept) && !needsSpaceAssignment;
  const isBuiltIn = Boolean(savedApp?.builtin) && !needsSpaceAssignment;

  function label(): string {
    if (isBuiltIn) return 'Already in Apps';
    if (needsSpaceAssignment) return `Add ${savedApp?.title || 'this App'} to ${destinationName}`;
    if (saved) return `Saved to ${destinationName}`;
    return `Save this ${WHAT_IS_SAVED.get(serviceKey) ?? 'site'} to ${destinationName}`;
  }

  return { hidden: !page.canSave || isBuiltIn || saved, saved, busy: false, label: label() };
}

function BrowserSaveAppButton({ hidden, saved, busy, label, onClick }: SaveAppButtonState) {
  return (
    <Button
      type="button"
      variant="quiet"
      id="browser-save-app"
      title={label}
      aria-label="Save to Space"
      hidden={hidden}
      disabled={saved || busy}
      onClick={() => onClick?.()}
    >
      <BookmarkPlus size={16} aria-hidden="true" />
      <span className="browser-action-label" hidden={saved}>
        Save to Space
      </span>
    </Button>
  );
}
