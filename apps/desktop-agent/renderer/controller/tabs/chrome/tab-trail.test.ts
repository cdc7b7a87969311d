/*
 * Replays sequences of shown and closed tabs into a trail, then checks which tab, if any, closing
 * 'link' would lead back to.
 */
import { expect, test } from 'vitest';
import { createTabTrail } from './tab-trail.ts';

const openers: Readonly<Record<string, string>> = { link: 'page', second: 'link' };

test.each([
  ['the tab was opened from it', ['page', 'link'], 'page'],
  ['each tab was opened from the one before', ['page', 'link', 'second', '-second', 'link'], 'page'],
  ['the person chose another tab meanwhile', ['page', 'link', 'other', 'link'], undefined],
  ['the other tab has gone again', ['page', 'link', 'other', '-other', 'link'], 'page'],
  ['the other tab is closing', ['page', 'link', 'closing', 'link'], 'page'],
  ['it has closed', ['page', 'link', '-page', 'link'], undefined],
  ['the tab is not on screen', ['page', 'link', 'page'], undefined],
])('closing a link leads back to its page, or not: %s', (_, steps, source) => {
  const trail = createTabTrail((id) => openers[id]);
  let order = ['other', 'page', 'link', 'second', 'closing'];
  for (const step of steps) {
    // A removal only shortens the order; the trail learns of it at the next follow, which filters
    // by that order. After '-other', the last 'link' leaves page, link, link, so 'page' is found.
    if (step.startsWith('-')) order = order.filter((id) => id !== step.slice(1));
    else trail.follow(step, order);
  }
  expect(trail.sourceOf('link', new Set(['closing', 'link']))).toBe(source);
});
