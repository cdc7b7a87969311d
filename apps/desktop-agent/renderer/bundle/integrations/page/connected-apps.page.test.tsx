import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';
import { ConnectedAppsSection } from './connected-apps.tsx';

test('an app that a task has reconnected is no longer called disconnected, nor refused, when the page is looked at again', async () => {
  let status = 'disconnected';
  const app = { id: 'mcp:a', type: 'mcp', connectionId: 'a', appId: 'a', name: 'Notes', reconnect: {} };
  vi.stubGlobal('OrvanApi', { json: async () => ({ connections: [{ ...app, status }] }) });
  const row = () => document.querySelector<HTMLElement>('.connected-app')?.dataset.status;
  await act(() => render(<ConnectedAppsSection />, document.body));
  await vi.waitFor(() => expect(row()).toBe('disconnected'));
  await act(() => document.querySelector<HTMLButtonElement>('.connected-app button')?.click());
  await vi.waitFor(() => expect(document.body.textContent).toContain('currently unavailable'));

  status = 'connected';
  await act(() => void document.dispatchEvent(new Event('visibilitychange')));
  await vi.waitFor(() => expect(row()).toBe('connected'));
  expect(document.body.textContent).not.toContain('currently unavailable');
});
