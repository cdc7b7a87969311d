import { expect, it } from 'vitest';
import { insertTabAt, relativeTab, reorderSubset, successorOf, swapTab, tabAt } from './tab-order.ts';

const order = ['a', 'b', 'c', 'd'];

it.each([
  ['b', [], 'c'],
  ['d', [], 'c'],
  ['b', ['b', 'c', 'd'], 'a'],
  ['a', ['b', 'c', 'd'], ''],
  ['gone', [], ''],
])('after %s closes, with %j closing too, comes "%s"', (closed, closing, successor) => {
  expect(successorOf(order, closed, new Set(closing))).toBe(successor);
});

it('goes round by steps, and stops at the ends by position', () => {
  expect([relativeTab(order, 'a', -1), relativeTab(order, 'd', 1), relativeTab([], '', 1)]).toEqual([
    'd',
    'a',
    '',
  ]);
  expect([tabAt(order, 7), tabAt(order, -1), tabAt(order, 0, { last: true })]).toEqual(['d', 'a', 'd']);
});

it('moves tabs without touching the others', () => {
  expect(swapTab(order, 'b', 1)).toEqual(['a', 'c', 'b', 'd']);
  expect(swapTab(order, 'a', -1)).toBe(order);
  expect(reorderSubset(order, ['d', 'home', 'b'])).toEqual(['a', 'd', 'c', 'b']);
  expect(insertTabAt(order, 'a', 9)).toEqual(['b', 'c', 'd', 'a']);
});
