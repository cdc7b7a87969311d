import { afterEach, expect, test, vi } from 'vitest';

import type { PageParts } from '../../page-parts.ts';
import { captureOutcome } from './decided-outcome.ts';

afterEach(() => void vi.unstubAllGlobals());

test('the next step of a task comes with its card, also while another answer is written', () => {
  const taskExecution = { taskPhaseSnapshot: () => ({ phase: 'working' }) };
  vi.stubGlobal('window', { OrvanRenderer: { getFeature: () => taskExecution } });
  const append = vi.fn();
  const card = { label: 'Approve', action: 'grant_permission' };
  const signIn = { label: 'Reconnect Gmail', action: 'connect_google' };
  const page = {
    stores: { task: { resources: {} } },
    outputs: { capture: () => ({ isAlive: () => true, append }) },
    conversation: { resultConversationMessage: () => 'Said.' },
    resultFormat: { answerActionsForExecution: () => [card, signIn, { label: 'Teach' }] },
  } as unknown as PageParts;
  const { commit } = captureOutcome(page, 'task');
  commit({ status: 'needs_input', execution: { reason: 'permission_required' } });
  commit({ status: 'completed', execution: { ok: true } });
  expect(append.mock.calls).toEqual([
    ['assistant', 'Said.', [card, signIn]],
    ['assistant', 'Said.', []],
  ]);
});
