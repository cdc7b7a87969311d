import { expect, onTestFinished, test, vi } from 'vitest';
import type { FinishedRecovery } from '../../contracts/globals/service-execution-recovery.ts';
import type { PageParts } from '../page-parts.ts';
import { createServiceRecovery } from './service-recovery.ts';

test.each([
  ['completed', true, true],
  // On another page, the person may have to sign in.
  ['needs_input', true, false],
  ['completed', false, false],
])(
  'a turn of another window that ends as %s: with a page beside the task (%s) that stays: %s',
  async (status, isBeside, stays) => {
    let end = async (_: FinishedRecovery) => {};
    class ServiceExecutionRecovery {
      constructor({ onTerminal }: { onTerminal: typeof end }) {
        end = onTerminal;
      }
    }
    vi.stubGlobal('window', {
      OrvanServiceExecutionRecovery: { ServiceExecutionRecovery },
      OrvanApi: {},
      OrvanRenderer: { getFeature: () => ({ clear: () => {} }) },
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    const restoreTaskHistory = vi.fn(async () => true);
    const task = { snapshot: () => ({ currentTaskId: 'task' }), resources: {} };
    const tab = { snapshot: { lastTurnId: 'turn', result: { status: 'working' } } };
    const page = {
      stores: {
        task,
        taskTabs: { get: () => tab, setSnapshot: () => {} },
        browser: { isBrowserPanelVisible: () => isBeside, snapshot: () => ({}) },
        workspace: { snapshot: () => ({}) },
        view: {},
      },
      connections: { isConnecting: () => false },
      todos: { taskEnded: async () => {} },
      browser: { selectedTaskOwnsSurface: () => true },
      history: { restoreTaskHistory },
    } as unknown as PageParts;
    createServiceRecovery(page, {} as never);
    await end({
      task: { id: 'task', lastTurnId: 'turn', result: { status } },
      surface: 'workspace',
    } as FinishedRecovery);
    expect(restoreTaskHistory).toHaveBeenCalledWith('task', { taskTab: true, preserveBrowser: stays });
  },
);
