import type { AskContract } from '../../contracts/ask/contract.ts';
import { type BundleArea, stub, useIsShown, whenFirstShown } from '../core/bundle-area.tsx';
import { AssistantDock } from './assistant-dock.tsx';
import { AssistantPreview } from './assistant-preview.tsx';

export const askArea: BundleArea<AskContract> = {
  features: {
    assistantShell: stub,
    browserAssistantPanel: stub,
    browserAssistantSession: stub,
    browserAssistantSuggestions: stub,
    browserAssistantSuggestionsController: stub,
    domainThreads: stub,
    delegatedAction: stub,
  },
  islands: {
    'assistant-dock': whenFirstShown(AssistantDock, () => useIsShown('assistantShell', 'assistant-dock')),
    'assistant-preview': whenFirstShown(AssistantPreview, () =>
      useIsShown('assistantShell', 'assistant-preview'),
    ),
  },
};
