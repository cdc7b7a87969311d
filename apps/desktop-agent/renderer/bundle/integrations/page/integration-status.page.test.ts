import { expect, onTestFinished, test, vi } from 'vitest';
import { surfaceState } from '../../core/surface-state.ts';
import { watchIntegrationStatus } from './integration-status.ts';

test('a connected app is not called missing because the service came after the page, or an answer was refused', async () => {
  const jira = { provider: 'jira', skills: [{ route: 'api' }] };
  const json = vi.fn().mockResolvedValueOnce({ integrations: [] });
  let connected = () => {};
  vi.stubGlobal('OrvanApi', { json });
  const onServiceConnected = (heard: () => void) => {
    connected = heard;
    return () => {};
  };
  vi.stubGlobal('orvanBrowser', { onServiceConnected });
  const line = () => surfaceState('integrations').get('jira-connection-status').children;
  onTestFinished(watchIntegrationStatus());
  await vi.waitFor(() => expect(line()).toBe('Needs setup · connect Jira API'));

  json.mockResolvedValueOnce({ integrations: [jira] });
  connected();
  await vi.waitFor(() => expect(line()).toBe('Ready · Jira API'));

  json.mockRejectedValueOnce(new Error('Not now'));
  connected();
  await vi.waitFor(() => expect(line()).toBe('Could not check connection'));
});
