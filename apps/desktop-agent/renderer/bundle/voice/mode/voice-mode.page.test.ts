import { expect, test, vi } from 'vitest';
import type { VoiceModePage } from '../../../contracts/voice/voice-mode.ts';
import { pageCover } from '../../core/popover/page-cover.ts';
import { registerFeature } from '../../core/registry.ts';
import { createVoiceMode } from './voice-mode.ts';

test('an answer that opens the panel leaves the web page and its keyboard to who writes there', () => {
  registerFeature('pageCover', pageCover);
  const render = () => ({ capture: false, summary: null });
  registerFeature('voiceModePresentation', { render });
  const [hide, open] = [vi.fn(), vi.fn()];
  pageCover.configure({ hide, open, show: vi.fn(), hasKeyboard: () => true, giveKeyboard() {} });
  document.body.innerHTML = '<section id="voice-mode-panel"></section>';
  const ignore = () => {};
  const voiceMode = createVoiceMode({
    voiceInput: { clearNotices: ignore, stop: ignore, isActive: () => false },
    assistant: { updateAssistantDockVisibility: ignore, isBrowserComposerOpen: () => false },
    stores: {
      view: {},
      workspace: { snapshot: () => ({ selectedTabDocumentKind: 'web' }) },
      browser: { isBrowserPanelVisible: () => true },
    },
  } as unknown as VoiceModePage);
  voiceMode.openVoiceMode();
  expect(open).toHaveBeenLastCalledWith([expect.objectContaining({ radius: 0 })]);
  voiceMode.hideVoiceMode();
  expect(open).toHaveBeenLastCalledWith([]);
  expect(hide).not.toHaveBeenCalled();
});
