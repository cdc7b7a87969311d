import { expect, onTestFinished, test } from 'vitest';

import { openTestPolicy } from '../../hosted/policy/open-test-policy.ts';
import { openTestTabs } from '../testing/open-test-tabs.ts';
import { prepareBrowserEvidenceFirst } from './compact-evidence.ts';

test('a plan is first tried on what is visible, without any value of a field', async () => {
  const tabs = await openTestTabs();
  onTestFinished(tabs.close);
  await using tab =
    await tabs.open(`<title>Shop</title><p hidden>Dormant</p><div role="dialog" aria-label="Hint">Welcome</div>
    <div id="pay"><input aria-label="Name" value="Ada"><input aria-label="4242" autocomplete="billing cc-number"></div>
    ${'<button>Add</button>'.repeat(39)}<p style="margin-top: 2000px">Below</p>`);
  const { mode, result } = await prepareBrowserEvidenceFirst(tab.page, {
    policy: openTestPolicy(),
    plan: async (evidence) => ({ ok: true as const, data: evidence }),
    accept: ({ truncated }) => !truncated,
  });
  expect(mode).toBe('visual');
  expect(result.data).toMatchObject({ title: 'Shop', dialogs: [{ text: 'Welcome', label: 'Hint' }] });
  expect(result.data.interactiveElements.slice(0, 2)).toMatchObject([
    { selector: '#pay > input:nth-child(1)', ariaLabel: 'Name', protectedField: false },
    { protectedField: true },
  ]);
  expect(JSON.stringify(result.data)).not.toMatch(/Ada|"4242"|Dormant|Below/);
});
