/*
 * Presses a sign-in button through the dispatch that routeClicks() registers, and checks what is
 * posted to the API and which address is opened. The state in the API's answer decides between a
 * fresh sign-in and none.
 */
import { expect, onTestFinished, test, vi } from 'vitest';
import type { PageParts } from '../../page-parts.ts';
import { routeClicks } from './link-routing.ts';

test.for([
  ['runs on, also when the link of the answer is too old', 'awaiting_login', ['https://login.test/new']],
  ['has ended, as the app was connected elsewhere', 'connected', []],
] as const)(
  'a sign-in to an app is asked how it stands when its button is pressed: it %s',
  async ([, state, opened]) => {
    let click: (event: object) => boolean = () => false;
    // Catches the action dispatch, so that the test can click without a real document listener.
    const start = ({ action }: { action: { dispatch: typeof click } }) => {
      click = action.dispatch;
      return { dispose() {} };
    };
    const engine = { start, taskPhaseSnapshot: () => ({ phase: 'working' }), taskHasPendingTurn: () => true };
    // One object stands for every feature, so it has to offer both the click routing and the state
    // of the task.
    vi.stubGlobal('OrvanRenderer', { getFeature: () => engine });
    vi.stubGlobal('reportError', () => {});
    const reconnect = { kind: 'mcp', origin: 'https://ledgerly.test', serverId: 'own' };
    const posted: unknown[] = [];
    vi.stubGlobal('OrvanApi', {
      async json(path: string, options?: { body: unknown }) {
        if (path === '/api/connected-apps') return { connections: [{ name: 'Ledgerly', reconnect }] };
        posted.push(options?.body);
        return { state, ...(state !== 'connected' && { authorizationUrl: 'https://login.test/new' }) };
      },
    });
    onTestFinished(() => void vi.unstubAllGlobals());
    const openExternalAuthorizationUrl = vi.fn();
    routeClicks({
      lifetime: { add() {} },
      browser: { openExternalAuthorizationUrl },
      stores: {
        task: { resources: {}, snapshot: () => ({ currentTaskId: 'task' }) },
        taskTabs: { session() {} },
      },
    } as unknown as PageParts);
    const button = document.createElement('button');
    // The old address must not be opened: the expected list has the new one or nothing.
    Object.assign(button.dataset, { authorizationUrl: 'https://login.test/old', provider: 'Ledgerly' });
    click({ target: button });
    await vi.waitFor(() => expect(posted).toEqual([{ origin: 'https://ledgerly.test', serverId: 'own' }]));
    // The body is noted before the answer is returned. This lets the remaining steps run, without
    // which the empty list would prove nothing.
    await new Promise((resolve) => setTimeout(resolve));
    expect(openExternalAuthorizationUrl.mock.calls.flat()).toEqual(opened);
  },
);
