import { expect, test } from 'vitest';

import { readReply } from '../ai/model/read-reply.ts';
import { browseGuide } from './browse-guide.ts';

const facts = { message: 'Go to the news', openTabs: [{ id: 'tab-1' }], spaces: [{ id: 'work' }] };
const plan = (reply: object) => browseGuide.finish(readReply(browseGuide, JSON.stringify(reply)), facts);

test('a command becomes one action with what it needs', () => {
  expect(plan({ action: 'activate_open_tab', tab_id: 'tab-1' })).toMatchObject({
    result: { ok: true, data: { action: 'activate_open_tab', task: { tab_id: 'tab-1' } } },
  });
  for (const { reply } of browseGuide.examples) expect(plan(reply)).toMatchObject({ result: { ok: true } });
});

test.each([
  [{ action: 'activate_open_tab', tab_id: 'tab-2' }, 'tab_id must be an id from openTabs.'],
  [{ action: 'open_url' }, 'open_url needs url_or_query.'],
])('%j is sent back to the model', (reply, reason) => {
  expect(() => plan(reply)).toThrow(reason);
});

test('the model is told of every action that it may choose', () => {
  const { purpose, form } = browseGuide;
  const untold = form.properties?.action?.enum?.filter((action) => !purpose.includes(action));
  expect(untold).toEqual([]);
});
