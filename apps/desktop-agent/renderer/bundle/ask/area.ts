/*
 * Tells the bundle what the Ask part consists of: the features it offers, the islands it draws and
 * what it does at the start. The features are functions, so the document and `window.OrvanApi` are
 * read when a feature is made, not when the module is loaded. The dock and the preview wait until
 * they are first shown, while the panel does not.
 */
import type { AskContract } from '../../contracts/ask/contract.ts';
import { HOME_TAB_ID } from '../../page/workspace/tab-document.ts';
import { type BundleArea, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { askLayout } from '../settings/contract.ts';
import { createAskSession } from './ask-session.ts';
import { AssistantDock } from './dock/assistant-dock.tsx';
import { AssistantPreview } from './dock/assistant-preview.tsx';
import { createDomainThreads } from './menu/domain-threads.tsx';
import { createAskMessages } from './panel/ask-messages.tsx';
import { BrowserAssistantPanel } from './panel/ask-panel.tsx';
import { createPageSuggestions } from './suggestions/page-suggestions.ts';
import { createSuggestionChips } from './suggestions/suggestion-chips.tsx';

export const askArea: BundleArea<AskContract> = {
  features: {
    browserAssistantPanel: () => createAskMessages(document),
    browserAssistantSession: () => ({ homeViewId: HOME_TAB_ID, create: createAskSession }),
    browserAssistantSuggestions: () =>
      createSuggestionChips(document.getElementById('browser-assistant-suggestions')),
    browserAssistantSuggestionsController: () => createPageSuggestions(window.OrvanApi.request),
    domainThreads: () => createDomainThreads(document),
  },
  islands: {
    'browser-assistant-panel': BrowserAssistantPanel,
    'assistant-dock': whenFirstShown(AssistantDock, () => useIsShown('assistantShell', 'assistant-dock')),
    'assistant-preview': whenFirstShown(AssistantPreview, () =>
      useIsShown('assistantShell', 'assistant-preview'),
    ),
  },
  // What the subscription returns goes to the lifetime, so the button stops following the layout
  // when the page ends.
  start: (lifetime) => lifetime.add(placeToolbarButton()),
};

/** Keeps the toolbar's Ask button at the end where the panel opens, also in the order of the keyboard. */
function placeToolbarButton(): () => void {
  const button = document.getElementById('browser-ask-control-root');
  // Both neighbours are noted before the first move. Once the button has been put in front, it has
  // no previous sibling that could tell the way back.
  const [toolbar, beforeIt] = [button?.parentElement, button?.previousElementSibling];
  function place(): void {
    if (!button) return;
    if (askLayout.snapshot().askPanelPosition === 'right') beforeIt?.after(button);
    else toolbar?.prepend(button);
  }
  // Applies the position that is already set; the subscription is for later changes.
  place();
  return askLayout.subscribe(place);
}
