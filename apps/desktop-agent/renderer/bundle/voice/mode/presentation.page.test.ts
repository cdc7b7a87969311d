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

test('a step that has perhaps happened is not shown as one that failed', () => {
  const { render } = createVoiceModePresentation();
  const heading = () => surfaceState('voiceMode').get('voice-mode-status').children;
  render('blocked', { result: { execution: { reason: 'execution_outcome_unknown' } } });
  expect(heading()).toBe('Result unconfirmed');
  render('blocked', { result: { execution: { reason: 'approved_execution_failed' } } });
  expect(heading()).toBe('Couldn’t complete');
});

test('without a voice, a step that waits for its button is not shown as an answer', () => {
  const { render } = createVoiceModePresentation();
  const heading = () => surfaceState('voiceMode').get('voice-mode-status').children;
  render('speaking', { result: { execution: { reason: 'permission_required' } } }, { hasVoice: false });
  expect(heading()).toBe('Your approval is needed');
  render('speaking', { result: { execution: { ok: true } } }, { hasVoice: false });
  expect(heading()).toBe('Answer ready');
});
