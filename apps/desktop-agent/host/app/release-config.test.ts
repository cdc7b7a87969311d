import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';

import { readDevelopmentAIBrokerConfig } from './development-broker.ts';
import type { Installation } from './installation.ts';
import { readReleaseConfig } from './release-config.ts';

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'orvan-release-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

function write(path: string, text: string): void {
  const file = join(folder, path);
  mkdirSync(dirname(file), { recursive: true });
  writeFileSync(file, text);
}

function installation(packaged: boolean): Installation {
  const applicationFolder = join(folder, 'app');
  const resourcesFolder = packaged ? folder : applicationFolder;
  return { version: '1.0.0', packaged, store: undefined, applicationFolder, resourcesFolder };
}

test('takes the first configuration that can be read', () => {
  expect(readReleaseConfig(installation(true))).toEqual({});
  write('app/apps/desktop-agent/build/release-config.example.json', '{"productName":"Example"}');
  write('app/apps/desktop-agent/build/release-config.json', '{"productName":');
  expect(readReleaseConfig(installation(true)).productName).toBe('Example');
  write('release-config.json', '{"productName":"Built"}');
  expect(readReleaseConfig(installation(true)).productName).toBe('Built');
  expect(readReleaseConfig(installation(false)).productName).toBe('Example');
});

test('gathers the broker from private files until there is a token', () => {
  write('app/apps/desktop-agent/.env.local', 'ORVAN_AI_BROKER_URL="http://first"\n');
  write(
    'app/apps/backend/config/environments/local.env',
    'ORVAN_AI_BROKER_URL=http://second\nORVAN_BROKER_TOKEN= secret \n',
  );
  const settings = { orvanEnvironment: 'local', userDataFolder: folder } as const;
  expect(readDevelopmentAIBrokerConfig(installation(false), settings, {})).toEqual({
    url: 'http://first',
    token: 'secret',
  });
  const env = { ORVAN_AI_BROKER_TOKEN: 'mine' };
  expect(readDevelopmentAIBrokerConfig(installation(false), settings, env)).toEqual({
    url: 'http://first',
    token: 'mine',
  });
});

test('no release reads private files', () => {
  write('runtime-config.env', 'ORVAN_AI_BROKER_TOKEN=secret\n');
  const read = (orvanEnvironment: 'local' | 'production') =>
    readDevelopmentAIBrokerConfig(installation(true), { orvanEnvironment, userDataFolder: folder }, {}).token;
  expect(read('production')).toBe('');
  expect(read('local')).toBe('secret');
});
