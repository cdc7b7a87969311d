import { expect, test, vi } from 'vitest';
import { joinTables } from '#shared/areas.ts';
import { ACTION_DEFINITIONS } from '#shared/turns/action-definitions.ts';
import { actionFrom } from '#shared/turns/action-names.ts';
import { createBrowserLauncher } from '../browser/native/launcher.ts';
import { createFakeHostedServices } from '../hosted/access/fake-hosted-services.ts';
import type { TaskBilling } from '../hosted/credits/task-billing.ts';
import { vacantAreas } from '../testing/vacant-areas.ts';
import { findExecutor } from '../turns/executors/action-executor.ts';
import { createActionExecutors } from '../turns/executors/action-executors.ts';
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
const settings = readSettings({ ORVAN_DATA_DIR: '/data' }, process.cwd());
const host = createHostLink(createFakeHost().channel);
const processServices = createProcessServices(settings, host);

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

/** By the core itself, by the page of Auto Browse, or as steps of skills. */
const CARRIED_OUT_ELSEWHERE = [
  'direct_answer',
  'navigate_home',
  'open_recent_tasks',
  'open_recent_task',
  'handoff_to_ask',
  'activate_open_tab',
  'open_internal_route',
  'switch_space',
  'research_meeting_participants',
  'compose_meeting_brief',
  'repurpose_social_content',
  'extract_page_entities',
  'research_public_entities',
  'generate_market_intelligence_report',
  'unsupported',
];

test('some area carries out each other action of the catalog', () => {
  const withBrowser = createProcessServices(settings, host, () =>
    createBrowserLauncher('http://127.0.0.1:1', host),
  );
  const { services, stop } = openProfileServices(withBrowser, profile);
  stop();
  const executors = joinTables([
    createActionExecutors({ ...services, hasBrowser: true }),
    ...services.areaParts.map((area) => area.executors),
  ]);
  const idle = [...ACTION_DEFINITIONS.keys()].filter(
    (action) => !findExecutor(executors, actionFrom(action)),
  );
  expect(idle).toEqual(CARRIED_OUT_ELSEWHERE);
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
