import { expect, test } from 'vitest';
import { startTestShell } from '../testing/test-shell.ts';
import { startTestSite } from '../testing/test-site.ts';

test('what a page suggests for a field is taken by keys and by mouse, also in an embedded page', async () => {
  await using site = await startTestSite({
    '/outer':
      '<script>document.write(`<iframe style="position: fixed; inset: 0" src="//localhost:` + location.port + `/form"></iframe>`)</script>',
    '/form': `<form action="/sent" style="position: fixed; top: 0; left: 0"><input name="city" list="cities"></form>
      <datalist id="cities"><option>Berlin<option>Paris<option>Bern<option value="BGO">Bergen</datalist>
      <script>
        heard = [];
        for (const type of ['keydown', 'keyup', 'mousedown', 'click', 'input', 'change'])
          document.addEventListener(type, ({ key }) => heard.push(key ?? type));
      </script>`,
  });
  await using started = await startTestShell();
  const { page: view } = await started.openWindow({ page: { partition: 'web' } });
  await view.load(`${site.origin}/outer`);
  const inForm = (script: string) => view.frames.at(-1)?.evaluate(script, { world: 'page' });
  const city = 'document.querySelector("input").value';
  await expect
    .poll(async () => {
      await view.pointer({ type: 'click', x: 30, y: 10 });
      return inForm('document.hasFocus() && document.activeElement.name');
    })
    .toBe('city');

  for (const key of 'ber') await view.press({ key });
  await inForm('heard = []');
  for (const key of ['ArrowDown', 'ArrowDown', 'Enter']) await view.press({ key });
  expect(await inForm(`[${city}, ...heard]`)).toEqual(['Bern', 'input']);

  // On the arrow in the field, which opens the list and closes it again.
  const right = Number(await inForm('document.querySelector("input").getBoundingClientRect().right'));
  for (const isOpen of [true, false]) {
    await view.pointer({ type: 'click', x: right - 12, y: 10 });
    await expect.poll(() => inForm('document.querySelector(":popover-open") !== null')).toBe(isOpen);
  }
  await view.press({ key: 'a', control: true });
  await view.press({ key: 'b' });
  await inForm('heard = []');
  const bottom = await inForm('document.querySelector(":popover-open").getBoundingClientRect().bottom');
  await view.pointer({ type: 'click', x: 30, y: Number(bottom) - 15 });
  await expect.poll(() => inForm(`[${city}, ...heard]`)).toEqual(['BGO', 'input']);

  await view.press({ key: 'Enter' });
  await expect.poll(() => site.requests.map(({ url }) => url)).toContain('/sent?city=BGO');
  expect(site.requests.filter(({ url }) => url?.startsWith('/sent'))).toHaveLength(1);
});
