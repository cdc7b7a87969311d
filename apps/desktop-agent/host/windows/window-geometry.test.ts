import { expect, test } from 'vitest';

import { createOnboardingWindowPresentation } from './onboarding-window.ts';
import { fakeScreens, fakeWindow } from './testing/fake-window.ts';
import { keepWindowOnDisplay, mainWindowGeometry } from './window-geometry.ts';

test.each([
  [
    { x: 0, y: 0, width: 1280, height: 800 },
    { x: 16, y: 16, width: 1248, height: 768 },
    { width: 1080, height: 720 },
  ],
  [
    { x: 0, y: 0, width: 1024, height: 700 },
    { x: 16, y: 16, width: 992, height: 668 },
    { width: 992, height: 668 },
  ],
  [
    { x: 100, y: 30, width: 2000, height: 1200 },
    { x: 350, y: 150, width: 1500, height: 960 },
    { width: 1080, height: 720 },
  ],
])('fits the first window into %j', (workArea, bounds, minSize) => {
  expect(mainWindowGeometry(workArea)).toEqual({ bounds, minSize });
});

const LAPTOP = { x: 0, y: 0, width: 1000, height: 700 };
const MONITOR = { x: 1000, y: 0, width: 2000, height: 1200 };
const ON_MONITOR = { x: 2000, y: 100, width: 1400, height: 900 };

const settled = () => new Promise(setImmediate);

test('a window follows to the display that is left, a maximized one when it is restored', async () => {
  const screens = fakeScreens(LAPTOP, MONITOR);
  const [ordinary, maximized] = [fakeWindow(ON_MONITOR), fakeWindow(ON_MONITOR)];
  for (const window of [ordinary, maximized]) keepWindowOnDisplay(window, screens);
  await maximized.maximize();

  // Where the person has put it, it stays while the displays do.
  screens.plug(LAPTOP, MONITOR);
  await settled();
  expect(ordinary.state.bounds).toEqual(ON_MONITOR);

  screens.plug(LAPTOP);
  await settled();
  expect([ordinary.state.bounds, ordinary.minSize]).toEqual([LAPTOP, { width: 1000, height: 700 }]);
  expect(maximized.state.bounds).toEqual(ON_MONITOR);
  await maximized.restore();
  await settled();
  expect(maximized.state.bounds).toEqual(LAPTOP);
});

test('a window that gets its own size while it is restored keeps that', async () => {
  const [window, own] = [fakeWindow(MONITOR), { ...ON_MONITOR, x: 1200 }];
  keepWindowOnDisplay(window, fakeScreens(MONITOR));
  await window.maximize();
  await Promise.all([window.restore(), window.setBounds(own)]);
  await settled();
  expect(window.state.bounds).toEqual(own);
});

test('the first-run card gives back what the window was before it was first turned on', async () => {
  const { setEnabled } = createOnboardingWindowPresentation(fakeScreens(LAPTOP, MONITOR));
  const bounds = { ...ON_MONITOR, x: 1200 };
  const window = fakeWindow(bounds);
  await window.maximize();

  await setEnabled(window, true);
  await setEnabled(window, true);
  expect(window.state).toMatchObject({
    maximized: false,
    bounds: { x: 1440, y: 224, width: 1120, height: 752 },
  });
  expect(window.minSize).toEqual({ width: 800, height: 560 });

  await setEnabled(window, false);
  expect(window.state).toMatchObject({ maximized: true, bounds });
  expect(window.minSize).toEqual({ width: 1080, height: 720 });
});

test('a card that ends in full screen gives the size back when the window leaves that', async () => {
  const { setEnabled } = createOnboardingWindowPresentation(fakeScreens(MONITOR));
  const bounds = { ...ON_MONITOR, x: 1200 };
  const window = fakeWindow(bounds);
  await setEnabled(window, true);
  await window.setFullScreen(true);
  await setEnabled(window, false);
  expect(window.state).toMatchObject({ fullScreen: true, bounds: { width: 1120 } });

  await window.setFullScreen(false);
  await settled();
  expect(window.state.bounds).toEqual(bounds);
});
