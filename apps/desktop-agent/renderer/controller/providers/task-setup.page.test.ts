import { expect, onTestFinished, test, vi } from 'vitest';
import { sendPageEvent } from '../../page/utilities/page-events.ts';
import type { PageParts } from '../page-parts.ts';
import { offerAppConnections } from './task-setup.ts';

test.each([
  ['open_jira_connection', { appId: 'jira' }],
  ['reconnect_app', { name: 'Listly' }],
])(
  'a request with the button %s goes on by itself, once, when its app is connected and the person is back',
  async (action, app) => {
    const ends: (() => void)[] = [];
    onTestFinished(() => {
      vi.unstubAllGlobals();
      for (const end of ends) end();
    });
    const connections: object[] = [];
    vi.stubGlobal('reportError', vi.fn());
    vi.stubGlobal('OrvanApi', { json: async () => ({ connections }) });
    const asked = { id: 'task', lastTurnId: 'turn', command: 'File a bug in WEB' };
    let shown: object | undefined = asked;
    const runAssistantTask = vi.fn(async () => {});
    const openIntegrations = vi.fn();
    const actions: Record<string, (button: object) => unknown> = {};
    offerAppConnections({
      lifetime: { add: (end: () => void) => ends.push(end) },
      answerActions: { offer: (offered: object) => Object.assign(actions, offered) },
      stores: { task: { snapshot: () => ({}) } },
      pageChat: { askTask: () => shown, runAssistantTask },
      connections: { openIntegrations },
    } as unknown as PageParts);

    actions[action]?.({ dataset: { surface: 'browser_ask', provider: 'Listly' } });
    expect(openIntegrations).toHaveBeenCalled();
    vi.useFakeTimers();
    onTestFinished(() => void vi.useRealTimers());
    connections.push({ appId: 'other', name: 'Other', status: 'connected' });
    const change = async () => {
      sendPageEvent('connections-changed');
      await vi.advanceTimersByTimeAsync(5000);
    };
    await change();
    shown = undefined;
    connections.push({ ...app, status: 'connected' });
    await change();
    expect(runAssistantTask).not.toHaveBeenCalled();
    shown = asked;
    await change();
    expect(runAssistantTask).toHaveBeenCalledExactlyOnceWith(asked.command, expect.anything());
  },
);
