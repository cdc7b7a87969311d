import type { AddressSuggestion, AddressSuggestionsFeature } from '../../../contracts/tabs/chrome/toolbar.ts';
import { mountStore } from '../../core/mount.tsx';
import { Popover } from '../../core/popover/popover.tsx';
import { WebsiteSuggestionList } from '../../suggestions/website-suggestion-list.tsx';

interface ListState {
  readonly suggestions: readonly AddressSuggestion[];
  readonly selectedIndex: number;
}

const LIST_ID = 'browser-address-suggestions';
const CLOSED: ListState = { suggestions: [], selectedIndex: -1 };

/**
 * The list under the address box. The focus stays in the box, which names the selected row. The web page around it goes
 * on: a click there is one in the page.
 */
export function createAddressSuggestions(): AddressSuggestionsFeature {
  const box = document.getElementById('browser-address');
  const list = mountStore('browser-address-suggestions-root', CLOSED, (state) => (
    <Popover
      id={LIST_ID}
      className="browser-address-suggestions"
      role="listbox"
      aria-label="Address suggestions"
      open={state.suggestions.length > 0}
      anchor="browser-address-field"
      matchAnchorWidth
      opensItself="by-pointer"
      onShown={() => box?.setAttribute('aria-expanded', 'true')}
    >
      <WebsiteSuggestionList {...state} listId={LIST_ID} />
    </Popover>
  ));
  const isOpen = () => list.snapshot().suggestions.length > 0;

  list.subscribe(() => {
    box?.closest('.browser-panel-bar')?.classList.toggle('has-address-suggestions', isOpen());
    if (isOpen())
      return box?.setAttribute('aria-activedescendant', `${LIST_ID}-${list.snapshot().selectedIndex}`);
    box?.setAttribute('aria-expanded', 'false');
    box?.removeAttribute('aria-activedescendant');
  });

  return Object.freeze<AddressSuggestionsFeature>({
    isOpen,
    selectedIndex: () => list.snapshot().selectedIndex,
    render: ({ suggestions, selectedIndex = 0 }) =>
      void list.replace(suggestions.length > 0 ? { suggestions, selectedIndex } : CLOSED),
    select(index) {
      const count = list.snapshot().suggestions.length;
      if (count === 0) return -1;
      const { selectedIndex } = list.patch({ selectedIndex: ((index % count) + count) % count });
      document.getElementById(`${LIST_ID}-${selectedIndex}`)?.scrollIntoView({ block: 'nearest' });
      return selectedIndex;
    },
    clear: () => void list.replace(CLOSED),
  });
}
