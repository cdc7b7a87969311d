import { once } from 'node:events';
import { globSync } from 'node:fs';
import { readFile, writeFile } from 'node:fs/promises';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';

import type { JobSearchScheduleStore } from '#shared/jobs/job-search.ts';
import type { TaskHistoryEntry } from '#shared/turns/history.ts';
import { printHandbook } from '../../apps/desktop-agent/src/documents/testing/sample-pdf.ts';
import { say } from '../fixture/conversation.ts';
import { expect, test } from '../fixture/test.ts';
import { askRuntime } from '../home/home-fixture.ts';
import { openAgents } from '../skills/agents-page.ts';

const timeout = 300_000;
const job = { title: 'Gardener', company: 'Green Ltd', location: 'Remote', url: 'https://jobs.example/1' };

/** A public list of jobs that counts how often it is read. */
async function serveJobs() {
  const seen = { reads: 0, url: '' };
  const server = createServer((_request, response) => {
    seen.reads++;
    response.end(JSON.stringify([job]));
  });
  await once(server.listen(0, '127.0.0.1'), 'listening');
  onTestFinished(() => void server.close().closeAllConnections());
  seen.url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return seen;
}

const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();
const scheduleOf = (page: Page) =>
  askRuntime<JobSearchScheduleStore>(page, 'GET', '/api/job-search/schedule');

/** As if the computer had been off at the time of the next search. */
async function makeDue(userDataFolder: string): Promise<void> {
  const [file = ''] = globSync(join(userDataFolder, '**/job-search/schedule.json'));
  const stored: JobSearchScheduleStore = JSON.parse(await readFile(file, 'utf8'));
  const schedule = { ...stored.schedule, nextRunAt: new Date(Date.now() - 3 * 24 * 3600_000).toISOString() };
  await writeFile(file, JSON.stringify({ ...stored, schedule }));
}

test('from a résumé to jobs with their links, and on by itself after a restart', { timeout }, async ({
  launch,
  service,
  userDataFolder,
}) => {
  const jobs = await serveJobs();
  service.areas.jobs.readJobLists(jobs.url);
  const first = launch();
  const page = await (await first.firstWindow()).page();
  const { library } = await openAgents(first);
  await press(library, 'Find jobs');
  await page.getByText('What kind of role would you like').first().waitFor();
  await page.locator('#command').click();
  await say(page, 'Gardener');
  await page.getByRole('button', { name: /^Upload resume/ }).waitFor();
  const buffer = await printHandbook(1);
  await page
    .locator('#job-search-chat-controls input')
    .setInputFiles({ name: 'cv.pdf', mimeType: 'application/pdf', buffer });
  await press(page, 'Search');
  const row = page.getByRole('row').filter({ hasText: 'Green Ltd' });
  expect(await row.getByRole('link', { name: 'Apply' }).getAttribute('href')).toBe(job.url);

  await press(page, 'Search every day');
  await press(page, 'Yes');
  await expect.poll(async () => (await scheduleOf(page)).schedule?.cadence).toBe('daily');
  expect(jobs.reads).toBe(1);
  await first.quit();

  await makeDue(userDataFolder);
  const again = await (await launch().firstWindow()).page();
  await expect.poll(async () => (await scheduleOf(again)).schedule?.lastTaskId).toMatch(/^job-search-/);
  const { schedule } = await scheduleOf(again);
  expect(Date.parse(schedule?.nextRunAt ?? '')).toBeGreaterThan(Date.now());
  const { task } = await askRuntime<{ task: TaskHistoryEntry }>(
    again,
    'GET',
    `/api/task-history/${schedule?.lastTaskId}`,
  );
  expect(task.messages.map(({ text }) => text).join()).toContain('Green Ltd');
  expect(jobs.reads).toBe(2);
});
