import { afterEach, expect, test, vi } from 'vitest';

import type { PageParts } from '../page-parts.ts';
import { createConversationChanges } from './conversation-changes.ts';

afterEach(() => void vi.unstubAllGlobals());

test('a page that gets an outcome itself is not told of it by the saved conversation, too', async () => {
  const request = vi.fn(async () => ({ ok: false }));
  vi.stubGlobal('window', { OrvanApi: { request } });
  const held = { revision: 1, updatedAt: '' };
  const changes = createConversationChanges({
    stores: {
      task: { resources: { workspaceTurns: new Map() }, snapshot: () => ({}), patch: () => {} },
      taskTabs: {
        session: () => undefined,
        get: () => ({ snapshot: held }),
        setSnapshot: (_id: string, entry: object) => Object.assign(held, entry),
      },
      scopes: { current: () => null },
    },
    recentTasks: { refreshTaskSwitcher: async () => {} },
    pageChat: { isOlderThan: () => false },
  } as unknown as PageParts);

  const hasOutcome = changes.expectOutcome('task');
  changes.hear({ taskId: 'task', revision: 2, updatedAt: '' });
  changes.know('task', 2);
  hasOutcome();
  expect(request).not.toHaveBeenCalled();

  changes.hear({ taskId: 'task', revision: 3, updatedAt: '' });
  expect(request).toHaveBeenCalledOnce();
});
