import type { StatsFs } from 'node:fs';
import files from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { expect, onTestFinished, test, vi } from 'vitest';

import { hasTestDesktop, startTestDesktop, xdotool } from '../testing/test-desktop.ts';
import { startTestCore } from '../testing/test-shell.ts';

/** Until the test is over. Modules that an earlier test has loaded hear of it, too. */
function fillDisk(): void {
  const full = { blocks: 100, bavail: 0, bsize: 4096 } as StatsFs;
  const reading = vi.spyOn(files, 'statfs').mockResolvedValue(full);
  syncBuiltinESMExports();
  onTestFinished(() => {
    reading.mockRestore();
    syncBuiltinESMExports();
  });
}

/** The page on which the engine shows its notice of a full disk to whoever wants to see it. */
const NOTICE_PAGE = 'chrome://quota-internals/';
const SHOW_NOTICE = `(() => {
  // Before its scripts have run the button does nothing.
  const button = document.readyState === 'complete' && document.querySelector('#trigger-notification');
  document.querySelector('#origin-to-test').value = 'https://site.example';
  if (button) button.click();
  return Boolean(button);
})()`;

test.skipIf(!hasTestDesktop)(
  'the engine’s notice of a full disk leaves the keyboard to the tab in which the person writes',
  async () => {
    await startTestDesktop();
    await using core = await startTestCore({ headless: false });
    const window = await core.parts.windows.open({
      title: 'Typing',
      show: 'focused',
      page: { partition: 'ui' },
    });
    await window.page.load('data:text/html,<input autofocus>');
    const bounds = { x: 0, y: 200, width: 600, height: 200 };
    const tab = await core.parts.views.create({ window, partition: 'web', visible: true, bounds });
    await tab.load('data:text/html,<input autofocus>');
    await window.focus();
    await tab.focus();
    await expect.poll(() => tab.state.focused).toBe(true);

    const { root, session } = core.internals.engine.connection;
    const { targetId } = await root.send('Target.createTarget', { url: 'about:blank', hidden: true });
    const { sessionId } = await root.send('Target.attachToTarget', { targetId, flatten: true });
    const notice = session(sessionId);
    await notice.send('Page.navigate', { url: NOTICE_PAGE });
    fillDisk();
    const left = new Promise<void>((resolve) => window.on('blur', resolve));
    const show = () => notice.send('Runtime.evaluate', { expression: SHOW_NOTICE, returnByValue: true });
    await expect.poll(async () => (await show()).result.value).toBe(true);

    await left;
    await expect.poll(() => window.state.focused).toBe(true);
    await xdotool('type', 'word');
    await expect.poll(() => tab.evaluate('document.querySelector("input").value')).toBe('word');
  },
);
