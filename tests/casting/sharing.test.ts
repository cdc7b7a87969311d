import { startTestSite } from '#shell/testing/test-site.ts';
import { accessibilityFindings } from '../../apps/desktop-agent/renderer/testing/accessibility.ts';
import { expect } from '../fixture/test.ts';
import { eventually, test } from '../page-tools/browsing-fixture.ts';

const CALL = `<title>Call</title><button>Present</button><output></output><video muted></video><script>
document.querySelector('button').onclick = async () => {
  const [said, video] = [document.querySelector('output'), document.querySelector('video')];
  said.value = 'asking';
  try {
    video.srcObject = await navigator.mediaDevices.getDisplayMedia({ video: true, audio: true });
    said.value = video.srcObject.getVideoTracks()[0].label;
    await video.play();
  } catch (error) { said.value = error.name + ': ' + error.message; }
};
</script>`;

test('a page gets the very tab that the person picks, and nothing when they cancel', async ({ desk }) => {
  await using site = await startTestSite({
    '/news': '<title>News</title><body style="background: rgb(0 0 255)">',
    '/mail': '<title>Mail</title><body style="background: rgb(255 0 0)">',
    '/call': CALL,
  });
  await desk.visit(`${site.origin}/news`);
  await desk.visit(`${site.origin}/mail`);
  const call = await desk.visit(`${site.origin}/call`);
  const present = () => call.getByRole('button', { name: 'Present' }).click();
  const said = (text: string) => call.locator('output').filter({ hasText: text }).waitFor({ timeout: 3_000 });

  await present();
  const picker = await desk.find('Share your screen');
  await picker.getByRole('button', { name: 'News' }).waitFor();
  expect(await accessibilityFindings(picker, '#picker')).toEqual([]);
  await eventually(async () => {
    // In its first moment the picker takes no key, which may have been meant for the page. It is gone before this one is up.
    await picker.keyboard.press('Escape').catch(() => {});
    await said('NotAllowedError: Permission denied by user');
  });

  await present();
  const again = await desk.find('Share your screen');
  // A press just when the picker grows with its pictures doesn't count.
  await eventually(async () => {
    await again.getByRole('button', { name: 'News' }).click();
    await again.getByText('Ready to share: News').waitFor({ timeout: 3_000 });
  });
  const share = again.getByRole('button', { name: 'Share', exact: true });
  await eventually(async () => {
    await share.click({ timeout: 3_000 }).catch(() => {});
    await said('News');
  });
  await eventually(async () => {
    const [red, green, blue] = await call.evaluate(() => {
      const context = new OffscreenCanvas(1, 1).getContext('2d');
      context?.drawImage(document.querySelector('video') as HTMLVideoElement, 0, 0, 1, 1);
      return [...(context?.getImageData(0, 0, 1, 1).data ?? [])];
    });
    expect([red, green, (blue ?? 0) > 150]).toEqual([expect.closeTo(0, -2), expect.closeTo(0, -2), true]);
  });
}, 240_000);
