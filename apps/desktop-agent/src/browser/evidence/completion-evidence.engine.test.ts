import { afterAll, beforeAll, expect, test } from 'vitest';

import { openTestTabs, type TestTabs } from '../testing/open-test-tabs.ts';
import { collectBrowserCompletionEvidence, type EvidenceOptions } from './completion-evidence.ts';
import { collectAuthenticationFormSignals } from './sign-in-forms.ts';

let tabs: TestTabs;
beforeAll(async () => {
  tabs = await openTestTabs();
});
afterAll(() => tabs.close());

type Tab = Awaited<ReturnType<TestTabs['open']>>;

async function collect(tab: Tab, names: readonly string[], options: Partial<EvidenceOptions> = {}) {
  const { ref } = await tab.look();
  const items = names.map((criterion) => ({ criterion, target: ref(criterion) }));
  const rules = { observationId: 1, domFirst: true, assertUnprotected: async () => {}, ...options };
  return collectBrowserCompletionEvidence(tab.page, items, rules);
}

const COVER = '<div style="position: fixed; inset: 0; background: white"></div>';
const frame = () => `<iframe src="${tabs.serve('<p>Framed</p>', tabs.site.otherOrigin)}"></iframe>`;

test('text and controls are read where they stand: far down, in a shadow root, in a frame', async () => {
  await using tab = await tabs.open(`${frame()}<input type="checkbox" aria-label="Agreed" checked>
    <input aria-label="Card" autocomplete="cc-number" value="4111"><input aria-label="PIN">
    <div><template shadowrootmode="open"><p>Inner</p></template></div><p style="margin-top: 3000px">Far</p>`);
  const { evidence, images } = await collect(tab, ['Far', 'Agreed', 'Inner', 'Framed', 'Card', 'PIN']);
  expect(evidence).toMatchObject([
    { format: 'dom', text: 'Far' },
    { control: { checked: true } },
    { text: 'Inner' },
    { text: 'Framed' },
    { text: 'Card', control: { value: '•••' } },
    { text: 'PIN', control: { value: '' } },
  ]);
  expect(JSON.stringify(evidence)).not.toContain('4111');
  expect(images).toEqual([]);
});

test('a cell of a table proves what it says under the handles at both of its edges', async () => {
  const handle =
    '<i style="position: relative; z-index: 1; float: left; width: 6px; height: 40px; margin: 0 -3px"></i>';
  const cell = (text: string) =>
    `<div role="cell" style="float: left; width: 90px; height: 40px">${text}</div>${handle}`;
  await using tab = await tabs.open(
    `<div role="table"><div role="row">${cell('Ada')}${cell('Fish')}${cell('2')}`,
  );
  const { evidence } = await collect(tab, ['Ada', 'Fish', '2']);
  expect(evidence).toMatchObject([{ text: 'Ada' }, { text: 'Fish' }, { text: '2' }]);
});

test('what text cannot tell is captured as a picture, and the same picture once', async () => {
  await using tab = await tabs.open(
    '<style>p::before { content: "No " }</style><p aria-label="Stock" role="note">stock</p>',
  );
  const { evidence, images } = await collect(tab, ['Stock', 'Stock']);
  expect(evidence).toMatchObject([{ format: 'image', imageId: 'completion-1' }, { imageId: 'completion-1' }]);
  expect(images).toEqual([{ id: 'completion-1', image: expect.stringMatching(/^data:image\/jpeg/) }]);
});

test.each([
  [() => `<p>Proof</p>${COVER}`, 'Proof', 'target_obscured'],
  [() => frame() + COVER, 'Framed', 'target_obscured'],
  [() => '<p style="height: 2000px">Proof</p>', 'Proof', 'target_larger_than_viewport'],
  [() => '<div style="opacity: 0"><p>Proof</p></div>', 'Proof', 'target_not_rendered'],
  [() => '<p style="position: fixed; left: -20px; width: 200px">Proof</p>', 'Proof', 'outside_viewport'],
])('what the user cannot see proves nothing (%#)', async (html, name, evidenceCategory) => {
  await using tab = await tabs.open(html());
  await expect(collect(tab, [name])).rejects.toMatchObject({
    evidenceCategory,
    evidenceTarget: expect.any(String),
  });
});

test.each<[string, (tab: Tab) => Promise<unknown>]>([
  ['document_changed', ({ page }) => page.reload()],
  ['unstable_capture', ({ page }) => page.locator('p').evaluate((proof) => proof.append('!'))],
])('a page that moves during the capture fails with %s', async (evidenceCategory, move) => {
  await using tab = await tabs.open('<p>Proof</p>');
  await expect(collect(tab, ['Proof'], { assertUnprotected: () => move(tab) })).rejects.toMatchObject({
    evidenceCategory,
  });
});

test('the visible fields of a sign-in are counted form by form', async () => {
  await using tab =
    await tabs.open(`<form action="/in"><input type="email"><input type="password"><input type="password" hidden>
    <input type="password" autocomplete="NEW-PASSWORD"></form><form hidden><input type="password"></form>
    <form action="/settings"><input name="user"><input type="password"><button>Save settings</button></form>`);
  expect(await collectAuthenticationFormSignals(tab.page)).toEqual([
    { action: '/in', passwordCount: 1, newPasswordCount: 1, identityCount: 1, oneTimeCodeCount: 0 },
    { action: '/settings', passwordCount: 0, newPasswordCount: 1, identityCount: 0, oneTimeCodeCount: 0 },
  ]);
});
