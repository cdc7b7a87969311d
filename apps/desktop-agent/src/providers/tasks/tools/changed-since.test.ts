/*
 * Checks what is told of a page or record that somebody else has changed between the read and the
 * write that replaces it. `readBehind` first finds the read that the write rests on, then
 * `changedSince` compares that read, the new state and the call's own arguments. Each test builds
 * these three by hand, so no app is asked.
 */
import { expect, test } from 'vitest';
import { changedSince, readBehind } from './changed-since.ts';

const put = (content: unknown) => ({ tool: { name: 'write_page' }, arguments: { title: 'Plans', content } });
const MEETING = 'Meet Ana on Monday at 10';

test.each([
  ['a line that the change alters, too', `milk\nbread\n${MEETING}`, 'milk\nbread\nMeet Ana on Monday at 11'],
  ['a line that the change keeps', `milk\nbread\n${MEETING}`, `milk\nbread\n${MEETING}\neggs`],
  ['a text of which little stays', `milk\nbread\n${MEETING}`, 'milk\neggs\nMeet Bo on Friday at 8'],
])('what somebody else has made of %s is told', (_kind, result, content) => {
  // One word differs, so the line with Tuesday is neither in what was read nor in what is put. The
  // read is found by its title and by a shared line, which in the third case is "milk" alone.
  const now = result.replace('Monday', 'Tuesday');
  const read = { tool: 'read_page', arguments: { title: 'Plans' }, result };
  expect(readBehind(put(content), [read])).toBe(read);
  expect(changedSince(put(content), read, now)).toContainEqual({
    line: 'Meet Ana on Tuesday at 10',
    isRemoved: false,
  });
  // The same state as was read gives nothing to tell, however much the call itself changes.
  expect(changedSince(put(content), read, result)).toEqual([]);
});

test('a line that somebody else has removed is told if the change would put it back', () => {
  const read = { tool: 'read_page', arguments: { title: 'Plans' }, result: 'eggs\nmilk\nbread\nrice' };
  const told = (content: string) =>
    changedSince(put(content), read, 'eggs\nbread\nrice').map(({ line }) => line);
  // Milk was read, is gone now and stands in the new text, so the write would bring it back.
  // Without milk in the text, as below, the write agrees with the removal.
  expect(told('eggs\nmilk\nbread\nrice\ntea')).toEqual(['milk']);
  expect(told('eggs\nbread\nrice\ntea')).toEqual([]);
});

const ORDERS = [
  { id: 'o1', status: 'open', tags: [] },
  { id: 'o2', status: 'open', tags: ['new'] },
];
test.each<[string, string, object, object, string[]]>([
  ['the same list, empty before', 'update_order', { tags: ['fragile'] }, { tags: ['gift'] }, ['gift']],
  ['the same list, within fields', 'update_order', { fields: { tags: ['b'] } }, { tags: ['gift'] }, ['gift']],
  ['what the call does not give', 'update_order', { tags: ['fragile'] }, { status: 'packed' }, []],
  ['the same change', 'update_order', { tags: ['gift'] }, { tags: ['gift'] }, []],
  ['a list that the call adds to', 'add_tags', { tags: ['fragile'] }, { tags: ['gift'] }, []],
  ['the like, by its mode', 'tags', { mode: 'append', tags: ['fragile'] }, { tags: ['gift'] }, []],
])('of a record somebody else has changed %s', (_, name, given, made, lines) => {
  const call = { tool: { name }, arguments: { id: 'o1', ...given } };
  const read = { tool: 'list_orders', arguments: {}, result: { orders: ORDERS } };
  // The second order changes in every case too. As the call names o1, "sold" must not turn up
  // among the lines.
  const other = { ...ORDERS[1], tags: ['sold'] };
  const now = { orders: [{ ...ORDERS[0], ...made }, other] };
  const behind = readBehind(call, [read]);
  expect(behind ? changedSince(call, behind, now).map(({ line }) => line) : []).toEqual(lines);
});
