import type { WritingContract } from '../../contracts/writing/contract.ts';
import type { BundleArea } from '../core/bundle-area.tsx';
import { createGuidingAgentTask, offerSettingsPanel } from '../skills/contract.ts';
import { createComposerWriting } from './composers/composer-writing.ts';
import { WritingAgentPanel } from './settings/writing-agent-panel.tsx';

export const writingArea: BundleArea<WritingContract> = {
  features: {
    composerWriting: () => createComposerWriting(),
    writingAgentTask: () =>
      createGuidingAgentTask({
        action: 'writing_assistant',
        panel: { writingAgent: true },
        text: 'Select text in a text field to rewrite it with AI Write. Cloud AI is off until you allow it, nothing is sent until you choose an action, and passwords and other sensitive fields are never offered AI Write.',
      }),
  },
  start: () => offerSettingsPanel('writingAgent', WritingAgentPanel),
};
