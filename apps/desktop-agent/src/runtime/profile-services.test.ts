import { expect, test, vi } from 'vitest';

import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import type { TaskBilling } from '../hosted/credits/task-billing.ts';
import { vacantAreas } from '../testing/vacant-areas.ts';
import { createFakeHost } from './fake-host.ts';
import { createHostLink } from './host-link.ts';
import { createProcessServices } from './process-services.ts';
import { createServices, openProfileServices } from './profile-services.ts';
import { readSettings } from './settings.ts';

const profile = {
  profileId: 'user_0123456789abcdef01234567',
  rootDir: '/profile',
  hostedServices: createFakeHostedServices(),
};
const processServices = createProcessServices(
  readSettings({ ORVAN_DATA_DIR: '/data' }, process.cwd()),
  createHostLink(createFakeHost().channel),
);

test('a failed attempt leaves nothing running beside the next one', () => {
  const ended: string[] = [];
  const open = () =>
    openProfileServices(processServices, profile, ({ onStop }) => {
      onStop(() => ended.push('tracker'));
      onStop(() => ended.push('scheduler'));
      throw new Error('Disk full.');
    });
  expect(open).toThrow('Disk full.');
  expect(ended).toEqual(['scheduler', 'tracker']);
  expect(processServices.backgroundJobs.size).toBe(0);
});

test('what was opened ends once', () => {
  const end = vi.fn();
  const { services, stop } = openProfileServices(processServices, profile);
  services.onStop(end);
  stop();
  stop();
  expect(end).toHaveBeenCalledOnce();
});

test('some area brings each thing that a turn draws on', () => {
  const { services, stop } = openProfileServices(processServices, profile);
  stop();
  expect(Object.keys(vacantAreas).filter((name) => !(name in services))).toEqual([]);
});

test('old bills wait for access', async () => {
  const { promise: connected, resolve: connect } = Promise.withResolvers<{
    connected: true;
    source: 'environment';
  }>();
  const hostedServices = { ...createFakeHostedServices(), connected };
  const retryPendingTaskSettlements = vi.fn();
  openProfileServices(processServices, { ...profile, hostedServices }, (foundation) => {
    const billing = { retryPendingTaskSettlements } as unknown as TaskBilling;
    return { ...createServices(foundation), billing };
  });
  await processServices.backgroundJobs.drain();
  expect(retryPendingTaskSettlements).not.toHaveBeenCalled();
  connect({ connected: true, source: 'environment' });
  await vi.waitFor(() => expect(retryPendingTaskSettlements).toHaveBeenCalledOnce());
});
