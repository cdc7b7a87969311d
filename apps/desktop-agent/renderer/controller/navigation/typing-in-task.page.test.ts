import { beforeEach, expect, test } from 'vitest';
import { createPageLifetime } from '../../bundle/core/page-lifetime.ts';
import type { PageParts } from '../page-parts.ts';
import { createTypingInTask } from './typing-in-task.ts';

const CARD =
  '<form><input name="site" value="a"><input name="token" value="abc"><a href="#">Create one</a></form><button>Copy</button>';

let current = 'task';
let goOnTyping: () => boolean;
const find = (selector: string) => document.querySelector<HTMLInputElement>(selector)!;
const focused = () => document.activeElement?.getAttribute('name') ?? document.activeElement?.id;

beforeEach(() => {
  Element.prototype.checkVisibility ??= () => true;
  document.body.innerHTML = `<section class="task-chat"><div id="card">${CARD}</div><textarea id="command"></textarea></section><aside id="agent-preferences"></aside>`;
  const stores = { task: { snapshot: () => ({ currentTaskId: current }) } };
  const lifetime = createPageLifetime(window);
  current = 'task';
  ({ goOnTyping } = createTypingInTask({ lifetime, stores } as unknown as PageParts));
  return () => lifetime.dispose();
});

test.each([
  ['a field', '[name=token]', 'token'],
  ['the link to where its token is made', 'a', 'token'],
  ['another button', 'button', 'command'],
  ['the composer', '#command', 'command'],
])('whoever turned elsewhere from %s goes on in the right place', (_, used, place) => {
  find(used).click();
  expect(goOnTyping()).toBe(true);
  expect(focused()).toBe(place);
});

test('a card that was drawn anew is written on behind its text, in its own task alone', () => {
  find('[name=token]').click();
  find('#card').innerHTML = CARD;
  goOnTyping();
  expect(focused()).toBe('token');
  expect(find('[name=token]').selectionStart).toBe(3);
  current = 'another';
  goOnTyping();
  expect(focused()).toBe('command');
});

test('a card that has taken the keyboard by itself, or is gone, leaves it to the composer', () => {
  find('[name=site]').focus();
  goOnTyping();
  expect(focused()).toBe('command');
  find('[name=site]').click();
  find('#card').replaceChildren();
  goOnTyping();
  expect(focused()).toBe('command');
});

test('whoever opens a field of the panel or types in it goes on there, though it was drawn anew', () => {
  const panel = find('#agent-preferences');
  const fields =
    '<form><input name="locations" value="Frankfurt am"><button type="button">Add</button></form>';
  panel.innerHTML = '<button>Edit</button>';
  panel.querySelector('button')!.addEventListener('click', () => {
    panel.innerHTML = fields;
    find('[name=locations]').focus();
  });
  panel.querySelector('button')!.click();
  panel.innerHTML = fields;
  goOnTyping();
  expect([focused(), find('[name=locations]').selectionStart]).toEqual(['locations', 12]);

  const add = panel.querySelector('button')!;
  add.focus();
  add.click();
  goOnTyping();
  expect(focused()).toBe('command');
});

test.each([
  ['gets the keyboard when it comes', () => {}, true],
  [
    'leaves it to whoever has gone on by then',
    () => find('#command').dispatchEvent(new Event('pointerdown', { bubbles: true })),
    false,
  ],
])('a field of an agent’s settings, which are read anew, %s', async (_, goOn, expected) => {
  const panel = find('#agent-preferences');
  const fields = '<label>Company<input></label>';
  panel.innerHTML = fields;
  panel.querySelector('input')!.focus();
  panel.querySelector('input')!.click();
  panel.replaceChildren();
  goOnTyping();
  goOn();
  panel.innerHTML = fields;
  await new Promise(requestAnimationFrame);
  expect(document.activeElement === panel.querySelector('input')).toBe(expected);
});
