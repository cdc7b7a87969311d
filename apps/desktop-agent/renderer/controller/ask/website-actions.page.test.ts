import { expect, test, vi } from 'vitest';
import type { ActionButton } from '../../contracts/tasks/conversation/conversation.ts';
import type { PageParts } from '../page-parts.ts';
import { offerWebsiteActions } from './website-actions.ts';

test('a double click on "Use … website" asks once', async () => {
  const actions: Record<string, (button: ActionButton) => unknown> = {};
  const { promise: answered, resolve: answer } = Promise.withResolvers<void>();
  const runAssistantTask = vi.fn(() => answered);
  offerWebsiteActions({
    answerActions: { offer: (offered: object) => Object.assign(actions, offered) },
    askSession: { runAssistantTask },
    askPanel: { field: null },
  } as unknown as PageParts);
  const dataset = { surface: 'browser_ask', command: 'Read my mail', ownerMessageId: 'thread:1' };
  const press = () => actions.continue_in_browser?.({ dataset, textContent: 'Use Mail website' } as never);

  const first = press();
  await press();
  expect(runAssistantTask).toHaveBeenCalledOnce();
  answer();
  await first;
  await press();
  expect(runAssistantTask).toHaveBeenCalledTimes(2);
});
