/*
 * Leads one running application through the permission questions of a local test site, from camera
 * and microphone to other programs and the clipboard. `ui` is the application's window and `tab`
 * the page in it: a step asks in `tab`, answers in `ui`, and checks what the page got. The steps
 * share the site's stored decisions, so their order matters. The microphone allowed early on is
 * what the new page and the last call rely on, and the camera stays blocked once it is refused.
 */
import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Frame, Page } from 'playwright-core';
import { findBrowser } from '#shell/find-browser.mjs';
import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { expect, test } from '../fixture/test.ts';

/**
 * Gives the kinds of the tracks, such as `video`, or the error's name, such as `NotAllowedError`,
 * so a refusal is a value to compare and not a failure. The first track is kept on the page's
 * window for later steps, and each success replaces it.
 */
const capture = (page: Page | Frame, constraints: MediaStreamConstraints) =>
  page.evaluate(
    (wanted) =>
      navigator.mediaDevices.getUserMedia(wanted).then(
        (stream) => {
          Reflect.set(window, 'track', stream.getTracks()[0]);
          return stream
            .getTracks()
            .map(({ kind }) => kind)
            .join();
        },
        ({ name }) => name,
      ),
    constraints,
  );
/**
 * What the page itself is told: `prompt`, `granted` or `denied`. Asking this way opens no
 * question.
 */
const stateOf = (page: Page, name: PermissionName) =>
  page.evaluate(async (name) => (await navigator.permissions.query({ name })).state, name);

test.skipIf(process.platform === 'win32')(
  'a site gets what the person allows, for as long as they say',
  async ({ launch, userDataFolder }) => {
    // A shell script that starts the real browser with a fake camera and microphone and passes on
    // the application's own arguments. Machines without devices can so run the test. Windows can't
    // run such a script, hence the skip.
    const engine = join(userDataFolder, 'engine-with-fake-devices');
    await writeFile(engine, `#!/bin/sh\nexec "${findBrowser()}" --use-fake-device-for-media-stream "$@"\n`, {
      mode: 0o755,
    });
    // `/call` is a function because its markup names `site.otherOrigin`, which exists only once
    // the site has started. The frame gets another origin, which makes it embedded content of a
    // different site.
    await using site = await startTestSite({
      '/moved': (_, response) => void response.writeHead(302, { location: 'nor-this:x' }).end(),
      '/early': `<script>navigator.mediaDevices.getUserMedia({ audio: true }).then(
        () => (document.title = 'Heard'), () => (document.title = 'Refused'))</script>`,
      '/call': (_, response) =>
        response
          .setHeader('content-type', 'text/html')
          .end(
            `<title>Call</title><a href="nobody-has-this:x">Join</a><iframe allow="camera; geolocation" src="${site.otherOrigin}/inner"></iframe>`,
          ),
    });
    const application = launch({ ORVAN_BROWSER: engine }, [`${site.origin}/call`]);
    const ui = await (await application.firstWindow()).page();
    const browser = await application.browser();
    // The page appears among the browser's contexts some time after the tab does, so this is
    // polled before its result is used.
    const findTab = () =>
      browser
        .contexts()
        .flatMap((context) => context.pages())
        .find((page) => page.url().endsWith('/call'));
    await ui.getByRole('tab', { name: 'Call', selected: true }).waitFor();
    await expect.poll(findTab).toBeDefined();
    const tab = findTab() as Page;
    await tab.waitForLoadState();

    // Takes a request that is already under way, since it settles only after the click. The text
    // of the question picks the right menu, and one still marked as pending isn't clicked. Gives
    // what the page received.
    async function answer<Result>(
      asking: Promise<Result>,
      question: string,
      choice: string,
    ): Promise<Result> {
      const prompt = ui
        .locator('#browser-notification-permission-menu:not(.is-pending)')
        .filter({ hasText: question });
      await prompt.waitFor();
      await prompt.getByRole('button', { name: choice, exact: true }).click();
      return asking;
    }

    // The page keeps the keyboard. On the way out of it the question comes first, and nothing that answers it.
    const byKeyboard = capture(tab, { video: true });
    const menu = ui.locator('#browser-notification-permission-menu:not(.is-pending, [aria-disabled])');
    await menu.waitFor();
    await ui.locator('#browser-address').focus();
    // Goes backwards from the address field, and the first stop has to be the button that
    // dismisses.
    await ui.keyboard.press('Shift+Tab');
    await menu.locator('[aria-label="Dismiss permission request"]:focus').waitFor();
    await ui.keyboard.press('Enter');
    // Dismissing refuses this one request but stores no decision, so the state goes back to
    // `prompt`.
    expect(await byKeyboard).toBe('NotAllowedError');
    expect(await stateOf(tab, 'camera')).toBe('prompt');

    // For this visit only.
    expect(await answer(capture(tab, { video: true }), 'Allow camera?', 'Allow this time')).toBe('video');
    expect(await stateOf(tab, 'camera')).toBe('granted');
    // Opening the microphone alone doesn't end the camera that runs.
    const camera = await tab.evaluateHandle(() => Reflect.get(window, 'track') as MediaStreamTrack);
    // The handle above holds the camera's track itself. This capture puts the microphone's in its
    // place on the window, so reading the window again would check the wrong one.
    expect(
      await answer(capture(tab, { audio: true }), 'Allow microphone?', 'Allow while visiting the site'),
    ).toBe('audio');
    expect(await camera.evaluate(({ readyState }) => readyState)).toBe('live');
    await tab.reload();
    // The reload ends what was allowed for this time, while the microphone's permission belongs to
    // the site and stays.
    expect([await stateOf(tab, 'camera'), await stateOf(tab, 'microphone')]).toEqual(['prompt', 'granted']);

    // A page that says it wants only the microphone doesn't get the camera with it.
    const cheating = await tab.evaluate(() => {
      // The first read of `video` gives false and each later one true. Code that decides on one
      // read and acts on another would open a camera nobody was asked about.
      let reads = 0;
      const constraints = {
        audio: true,
        get video() {
          return reads++ > 0;
        },
      };
      // Both a refusal and a stream with sound alone give 0. What counts is that no video track
      // comes.
      return navigator.mediaDevices.getUserMedia(constraints).then(
        (stream) => stream.getVideoTracks().length,
        () => 0,
      );
    });
    expect(cheating).toBe(0);

    // Embedded content is asked about by itself, and the site's block holds for it too.
    const inner = tab.frames()[1] as Frame;
    // Frame 0 is the page itself, so 1 is the embedded one. Its question is worded differently,
    // and the allowance is its own.
    expect(
      await answer(
        capture(inner, { video: true }),
        'Requested from content embedded in',
        'Allow while visiting the site',
      ),
    ).toBe('video');
    expect(await answer(capture(tab, { video: true }), 'Allow camera?', 'Never allow')).toBe(
      'NotAllowedError',
    );
    // Asked without `answer`, because no question may appear: one would leave this waiting. The
    // frame was allowed just before, yet the site's block wins.
    expect(await capture(inner, { video: true })).toBe('NotAllowedError');

    expect(
      await answer(
        tab.evaluate(() => Notification.requestPermission()),
        'Allow notifications?',
        'Allow',
      ),
    ).toBe('granted');
    // Resolves on failure too, with the error's code. Code 1 means that permission was denied.
    const locate = () =>
      tab.evaluate(
        () => new Promise((done) => navigator.geolocation.getCurrentPosition(done, ({ code }) => done(code))),
      );
    expect(await answer(locate(), 'Allow location?', 'Never allow')).toBe(1);
    expect(await stateOf(tab, 'geolocation')).toBe('denied');

    // While there is news of the site's data, the button opens that first.
    const cameraRow = ui.getByRole('group', { name: 'Camera' });
    const back = ui.getByRole('button', { name: 'Back to site settings' });
    await ui.locator('#browser-notification-permission').click();
    await cameraRow.or(back).waitFor();
    // Either view may come first, so the step waits for one of the two and goes back if it is the
    // other.
    if (await back.isVisible()) await back.click();
    // The `Never allow` from the question has to show here as `Block`.
    await cameraRow.getByRole('menuitemradio', { name: 'Block', checked: true }).waitFor();
    await ui.locator('#browser-notification-permission-menu:not(.is-pending)').waitFor();
    expect(await accessibilityFindings(ui, '#browser-notification-permission-root')).toEqual([]);
    await ui
      .getByRole('group', { name: 'Notifications' })
      .getByRole('menuitemradio', { name: 'Block' })
      .click();
    // Polled because the choice is made in the application's window and reaches the page later.
    await expect.poll(() => tab.evaluate(() => Notification.permission)).toBe('denied');

    // The next steps act on the page, so they wait until it is no longer reported as suspended.
    await expect
      .poll(() => ui.evaluate(async () => (await window.orvanBrowser?.getSurfacePresentation?.())?.suspended))
      .toBe(false);
    // Another program is asked for by a link, a script or a server; the page stays.
    for (const [scheme, follow] of Object.entries({
      'nobody-has-this': () => tab.getByRole('link', { name: 'Join' }).click({ noWaitAfter: true }),
      'nobody-has-that': () => tab.evaluate(() => void open('nobody-has-that:x')),
      'nor-this': () => tab.evaluate(() => void setTimeout(() => location.assign('/moved'))),
    })) {
      // `/moved` answers with a redirect to `nor-this:x`, which is the case of a server asking.
      // The dialog is read and closed through `application`, as it isn't part of either page.
      await follow();
      await expect.poll(application.readDialog).toContain(`handles ${scheme}: links`);
      await application.press('OK');
      await expect.poll(application.readDialog).toBe('');
    }
    // Had one of the three links been followed as a page, the title would have changed.
    expect(await tab.title()).toBe('Call');

    const copy = () => tab.evaluate(() => Reflect.get(window, '__orvanClipboard').writeText('copied'));
    await expect.poll(copy).toEqual({ ok: true });

    // A new page may ask before its window has come to show it.
    await ui.evaluate(() => {
      // Keeps the window's thread busy for two seconds, so the new page asks while the window
      // can't react. The timer lets `evaluate` return before the blocking starts.
      setTimeout(() => {
        for (const end = performance.now() + 2_000; performance.now() < end; );
      });
    });
    await tab.evaluate(() => void window.open('/early'));
    // The site may already use the microphone, so no question is due. A refusal would name the tab
    // `Refused`, and this wait would fail.
    await ui.getByRole('tab', { name: 'Heard', selected: true }).waitFor();

    // From the background a page neither asks nor writes to the clipboard.
    await ui.locator('#browser-tab-new').press('Enter');
    await ui.getByRole('tab', { name: 'Call', selected: false }).waitFor();
    await expect.poll(copy).toEqual({ ok: false });
    // Refused although the site has the permission, because another tab is in front.
    expect(await capture(tab, { audio: true })).toBe('NotAllowedError');

    // A call that runs ends with the permission.
    await ui.getByRole('tab', { name: 'Call' }).click();
    // The page may count as hidden for a moment after the click, so a refusal is tried again. The
    // success leaves its track for `heard` to read.
    await expect.poll(() => capture(tab, { audio: true })).toBe('audio');
    const heard = () => tab.evaluate(() => (Reflect.get(window, 'track') as MediaStreamTrack).readyState);
    expect(await heard()).toBe('live');
    const microphone = ui.getByRole('group', { name: 'Microphone' });
    await ui.locator('#browser-notification-permission').click();
    await microphone.or(back).waitFor();
    if (await back.isVisible()) await back.click();
    await microphone.getByRole('menuitemradio', { name: 'Block' }).click();
    // Blocking has to stop the running track, not just refuse the next request.
    await expect.poll(heard).toBe('ended');
  },
);
