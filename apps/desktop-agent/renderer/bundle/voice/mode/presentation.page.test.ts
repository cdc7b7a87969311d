import { expect, test } from 'vitest';
import { surfaceState } from '../../core/surface-state.ts';
import { createVoiceModePresentation } from './presentation.ts';

test('beside the card of a step it says how to answer, and why an answer was not understood', () => {
  const { render } = createVoiceModePresentation();
  const copy = () => surfaceState('voiceMode').get('voice-mode-copy').children;
  render('approval_required', { message: 'Create a.txt?' }, { awaitsApproval: true });
  expect(copy()).toBe('Say yes to approve, or cancel');
  render('retry', { message: 'Nothing was heard.' }, { awaitsApproval: true });
  expect(copy()).toBe('Nothing was heard.');
});
