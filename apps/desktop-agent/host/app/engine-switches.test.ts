import { expect, test } from 'vitest';

import { configureNativeBrowserFeatures } from './engine-switches.ts';

const TRIAL = 'WebRTC-SdpBundlePayloadTypeCollisionCheck';
const TRIALS = `One/On/*${TRIAL}/Enabled/Two/Off/Alone`;

test.each([
  ['150.0.1.2', `One/On/Two/Off/${TRIAL}/Disabled/`],
  ['151.0.1.2', TRIALS],
  ['', TRIALS],
])('adds to the switches of engine "%s" and keeps what they hold', (version, trials) => {
  const switches = new Map([
    ['disable-features', ' ShowHudDisplayForPausedPages,,Other'],
    ['force-fieldtrials', TRIALS],
  ]);
  configureNativeBrowserFeatures(
    { get: (name) => switches.get(name) ?? '', set: (name, value = '') => void switches.set(name, value) },
    version,
  );
  expect(Object.fromEntries(switches)).toEqual({
    'disable-blink-features': 'DocumentPictureInPictureAPI',
    'disable-features': 'ShowHudDisplayForPausedPages,Other',
    'force-fieldtrials': trials,
  });
});
