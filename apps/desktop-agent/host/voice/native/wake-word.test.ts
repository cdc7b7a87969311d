import { chmod, mkdir, mkdtemp, readdir, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { createWakeWord } from './wake-word.ts';

const PATIENT = { timeout: 20_000 };

/** A launcher whose listener says this, line by line, and then listens on. */
async function startListener(...lines: readonly string[]) {
  for (const level of ['warn', 'debug'] as const) vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const root = await mkdtemp(join(tmpdir(), 'wake-'));
  const bundle = join(root, 'Listener.app');
  const folder = join(root, 'wake-word');
  await mkdir(join(bundle, 'Contents/MacOS'), { recursive: true });
  await writeFile(join(bundle, 'Contents/MacOS/orvan-wake-listener'), '');
  const launcher = join(root, 'open');
  const report = lines.map((line) => `echo "${line}" >> "$4"; sleep 0.2`).join('\n');
  // The fourth argument is the control file.
  await writeFile(
    launcher,
    `#!/bin/sh\nsleep 60 > /dev/null 2>&1 &\necho "status:pid:$!" >> "$4"\n${report}\n`,
  );
  await chmod(launcher, 0o755);

  let enabled = true;
  let busy = false;
  const statuses: string[] = [];
  const heard = vi.fn(async () => {
    busy = true;
  });
  const wakeWord = createWakeWord({
    wakeWordPlatformAvailable: true,
    bundle,
    launcher,
    folder,
    locale: 'en-US',
    preference: { read: () => enabled, write: (next) => (enabled = next === true) },
    overlay: { ready: () => true, busy: () => busy, load: async () => {} },
    quitting: () => false,
    heard,
    publish: ({ status }) => void statuses.push(status),
  });
  onTestFinished(async () => {
    wakeWord.stopWakeWordMonitor();
    await rm(root, { recursive: true, force: true });
  });
  wakeWord.reconcileWakeWordAvailability();
  const files = () => readdir(folder).catch(() => []);
  return { wakeWord, statuses, heard, files };
}

test('a phrase heard with its question ends the listening and begins the question', PATIENT, async () => {
  const question = Buffer.from('  what’s the time ').toString('base64');
  const { wakeWord, statuses, heard, files } = await startListener(
    'status:listening:en-US',
    'noise',
    `wake-command:${question}`,
  );
  await vi.waitFor(() => expect(heard).toHaveBeenCalledWith('what’s the time'), PATIENT);
  expect(statuses).toEqual(['starting', 'listening', 'activating']);
  await expect.poll(files, PATIENT).toEqual([]);
  expect(wakeWord.reconcileWakeWordAvailability()).toMatchObject({ status: 'paused' });
});

test('it is off when the person says so, and its file goes with it', PATIENT, async () => {
  const { wakeWord, statuses, files } = await startListener('status:listening:');
  await vi.waitFor(() => expect(statuses).toContain('listening'), PATIENT);
  expect(wakeWord.wakeWordSettings().message).toMatch(/^Listening locally for Hey .+\w\.$/);
  expect(wakeWord.writeWakeWordEnabled(false)).toMatchObject({ enabled: false, status: 'off' });
  await expect.poll(files, PATIENT).toEqual([]);
});
