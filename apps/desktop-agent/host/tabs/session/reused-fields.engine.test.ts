import { expect, test } from 'vitest';

import { pause } from '#common/schedule.ts';
import { startTestSite } from '#shell/testing/test-site.ts';
import { crash, type TestTabs, tabsOnOneEngine } from '../testing/open-test-tabs.ts';

const openTestTabs = tabsOnOneEngine();

/** An application that shows each customer in the same field, some a moment late, and keeps only what is saved. */
const customersPage = (
  oninput: string,
) => `<!doctype html><title>Customers</title><textarea id="note"></textarea><script>
  const saved = { '#/3': 'Pays late' };
  const show = () => (note.value = saved[location.hash] ?? '');
  onhashchange = () => setTimeout(show, location.hash === '#/1' ? 500 : 0);
  note.oninput = () => { ${oninput} };
  show();</script>`;

async function openCustomers(stage: TestTabs, origin: string) {
  await stage.openWindow();
  const tab = await stage.open(`${origin}/#/1`);
  const { id, view } = tab;
  return {
    shown: () => view.evaluate('[location.hash, note.value]'),
    go: async (action: 'back' | 'forward') => void (await stage.host.navigate({ id, action })),
    open: (customer: number) => view.evaluate(`void (location.hash = '#/${customer}')`),
    press: () => view.press({ key: 'F9' }),
    async write(text: string) {
      await view.focus();
      await view.evaluate('note.focus()');
      await view.press({ key: 'End' });
      await view.insertText(text);
      await expect.poll(stage.leftPages).toContain(text);
    },
    async loadAgain() {
      await crash(stage, tab);
      await stage.tabs.reloadBrowserPage(tab);
      await stage.loaded(tab.currentUrl);
    },
  };
}

test.each([
  ['once it is saved', ''],
  ['as it is written', 'fetch("/save", { method: "POST" })'],
])(
  'a note that came back stays with its customer, in an application that takes it %s and shows all in the same field',
  async (_, oninput) => {
    await using site = await startTestSite({ '/': customersPage(oninput) });
    await using stage = await openTestTabs();
    const { shown, go, open, press, write, loadAgain } = await openCustomers(stage, site.origin);
    await write('Call Anna at noon');
    await loadAgain();
    await expect.poll(shown).toEqual(['#/1', 'Call Anna at noon']);

    await open(2);
    await pause(1_000);
    await press();
    expect(await shown()).toEqual(['#/2', '']);
    await go('back');
    await expect.poll(shown).toEqual(['#/1', 'Call Anna at noon']);
    await go('forward');
    await expect.poll(async () => ((await shown()) as string[])[0]).toBe('#/2');
    await pause(1_000);
    await press();
    expect(await shown()).toEqual(['#/2', '']);
    // Nor is it kept as one for that customer.
    await pause(1_000);
    await loadAgain();
    await press();
    await pause(1_000);
    expect(await shown()).toEqual(['#/2', '']);
  },
);

test('each customer’s note is there again when one comes back to it, in an application that shows all in the same field', async () => {
  await using site = await startTestSite({ '/': customersPage('') });
  await using stage = await openTestTabs();
  const { shown, go, open, write, loadAgain } = await openCustomers(stage, site.origin);
  await write('Call Anna at noon');
  await open(2);
  await expect.poll(shown).toEqual(['#/2', '']);
  await write('Bert wants tea');
  await open(3);
  await expect.poll(shown).toEqual(['#/3', 'Pays late']);
  await write(', but pays');
  const bert = ['#/2', 'Bert wants tea'];
  const anna = ['#/1', 'Call Anna at noon'];
  for (const [action, customer] of [
    ['back', bert],
    ['back', anna],
    ['forward', bert],
  ] as const) {
    await go(action);
    await expect.poll(shown).toEqual(customer);
  }

  await loadAgain();
  await expect.poll(shown).toEqual(bert);
  await go('back');
  await expect.poll(shown).toEqual(anna);
  await go('forward');
  await expect.poll(shown).toEqual(bert);
  await go('forward');
  await expect.poll(shown).toEqual(['#/3', 'Pays late, but pays']);
});
