import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';

import { HOST_METHODS } from '#shared/bridge/host-methods.ts';
import { createEngine } from '#shell/engine/engine.ts';
import { settleHostSettings } from './app/host-settings.ts';
import { TYPEFACE_FILE } from './app/typeface.ts';
import { createHost } from './create-host.ts';

test('some area answers every method that the contracts promise to pages', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'host-'));
  onTestFinished(() => rm(folder, { recursive: true }));
  const installation = {
    version: '1.0.0',
    packaged: false,
    store: undefined,
    applicationFolder: folder,
    resourcesFolder: folder,
  };
  const machine = {
    env: { XDG_CONFIG_HOME: folder },
    platform: process.platform,
    home: folder,
    random: Math.random,
  };
  const { host } = createHost({
    installation,
    settings: settleHostSettings(installation, {}, machine),
    engine: createEngine({ name: 'Test', folder, headless: true, typeface: TYPEFACE_FILE }),
    modelKey: undefined,
    turnLaunchesAway: () => {},
  });
  // It offers pages just what is answered.
  const { source } = host.bridge.pageScript();
  expect(Object.keys(HOST_METHODS).filter((name) => !source.includes(`"${name}":{`))).toEqual([]);
});
