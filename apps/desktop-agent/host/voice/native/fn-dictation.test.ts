import { chmod, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DictationSettings } from '#shared/voice/contract.ts';
import { createFnDictation, parseFnShortcutEvent } from './fn-dictation.ts';

const PATIENT = { timeout: 20_000 };
const FRAME = { x: 1, y: 2, width: 3, height: 4 };

/** A program that says what the one on macOS would, and then waits to be stopped. */
async function startMonitor(says: string, { trusted = false } = {}) {
  for (const level of ['log', 'warn', 'debug'] as const)
    vi.spyOn(console, level).mockImplementation(() => {});
  onTestFinished(() => void vi.restoreAllMocks());
  const folder = await mkdtemp(join(tmpdir(), 'monitor-'));
  const program = join(folder, 'monitor');
  await writeFile(program, `#!/bin/sh\necho run >> "${folder}/runs"\n${says}\n`);
  await chmod(program, 0o755);
  let enabled = true;
  const published: DictationSettings[] = [];
  const pressed = vi.fn();
  const dictation = createFnDictation({
    crossAppDictationAvailable: true,
    program,
    macAccess: { isTrustedForAccessibility: async () => trusted, microphoneStatus: async () => 'granted' },
    preference: { read: () => enabled, write: (next) => (enabled = next === true) },
    quitting: () => false,
    pressed,
    publish: (settings) => void published.push(settings),
    changed: () => {},
  });
  onTestFinished(async () => {
    dictation.stopFnShortcutMonitor();
    await rm(folder, { recursive: true, force: true });
  });
  await dictation.reconcileDictationAvailability();
  const becomes = (status: string) =>
    vi.waitFor(() => expect(published.map((state) => state.status)).toContain(status), PATIENT);
  return { dictation, published, pressed, becomes };
}

test('presses are heard once the program is ready, wherever their lines are cut', async () => {
  const press = `fn-space\\t{"inputFrame":{"x":1,"y":2,"width":3,"height":4},"caretFrame":{"width":0}}`;
  const { dictation, pressed, becomes } = await startMonitor(
    `printf 'rea'; sleep 0.1; printf 'dy\\r\\nkey=1\\n${press}\\nfn-sp'; sleep 0.1; printf 'ace\\n'; exec sleep 60`,
  );
  await becomes('ready');
  await vi.waitFor(() => expect(pressed).toHaveBeenCalledTimes(2), PATIENT);
  expect(pressed.mock.calls).toMatchObject([
    [{ inputFrame: FRAME, caretFrame: null }],
    [{ inputFrame: null, caretFrame: null }],
  ]);
  expect(await dictation.writeDictationEnabled('yes')).toMatchObject({
    enabled: false,
    status: 'off',
    active: false,
  });
});

test('a program that ends is started again', PATIENT, async () => {
  const { published, becomes } = await startMonitor('echo ready; sleep 0.1');
  await becomes('restarting');
  await vi.waitFor(
    () => expect(published.filter(({ status }) => status === 'ready').length).toBeGreaterThan(1),
    PATIENT,
  );
});

const COMPLAINS = 'echo accessibility-permission-required >&2; exec sleep 60';

test('without the permission it waits for the person', async () => {
  const { published, becomes } = await startMonitor(COMPLAINS);
  await becomes('permission_required');
  expect(published.at(-1)).toMatchObject({ recoveryAction: 'open_accessibility' });
});

test('a permission given late needs one more start, and at last a new application', PATIENT, async () => {
  const { published, becomes } = await startMonitor(COMPLAINS, { trusted: true });
  await becomes('restart_required');
  expect(published.map(({ status }) => status)).toEqual(expect.arrayContaining(['starting', 'restarting']));
  expect(published.at(-1)).toMatchObject({ recoveryAction: 'restart' });
});

test.each(['fn-space\t{', 'fn-spaces', 'ready'])('no press: %s', (line) => {
  expect(parseFnShortcutEvent(line)).toBeUndefined();
});
