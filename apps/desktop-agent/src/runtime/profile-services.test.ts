import { expect, test, vi } from 'vitest';

import { createBackgroundJobQueue } from '../execution/background-jobs.ts';
import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import type { HostedSession } from '../hosted/session/hosted-session.ts';
import { openProfileServices } from './profile-services.ts';
import type { ProcessServices } from './services.ts';

const profile = {
  profileId: 'user_0123456789abcdef01234567',
  rootDir: '/profile',
  hostedServices: createFakeHostedServices(),
};
const processServices = {
  backgroundJobs: createBackgroundJobQueue(),
  hostedSession: {} as HostedSession,
} as ProcessServices;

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
