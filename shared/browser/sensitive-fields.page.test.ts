import { expect, test } from 'vitest';
import { isSecretField } from './sensitive-fields.ts';

const boxes = (count: number, value: string) =>
  `<span><input maxlength="1" value="${value}"></span>`.repeat(count);

test.each([
  ['a cell', '<table><tr><td>Admin password<td><input value="secret"><tr><td>Name<td><input value="open">'],
  [
    'the column',
    '<table><tr><th>User<th>Password<tr><td><input value="open"><td><input value="secret"><tr><td><input value="open"><td><input value="secret">',
  ],
  [
    'a row of a form',
    '<div><div>Name</div><div><input value="open"></div></div><div><div>CVC</div><div><input value="secret"></div></div>',
  ],
  [
    'a label that is tied to nothing',
    '<div><label>API key</label></div><div><input value="secret"></div><div>City</div><input value="open">',
  ],
  ['a line', 'Card PIN <button>?</button><br><input value="secret"><br>Street<br><input value="open">'],
  ['a text area', '<span>Secret phrase</span><textarea>secret</textarea><textarea>open</textarea>'],
  ['a heading', '<h2>Enter your PIN</h2><input value="secret">'],
  [
    'what belongs to others',
    '<input type="checkbox" id="show"><label for="show">Show password</label><p><input value="open"></p>',
  ],
  [
    'what else is said of passwords',
    '<p>Forgot your password?</p><input value="open"><a>Password</a><input value="open">',
  ],
  ['a heading of more', '<h2>Reset password</h2><input placeholder="User name" value="open">'],
  ['a name of its own', '<p>Password</p><input aria-label="Search" value="open">'],
  [
    'what it takes',
    '<input id="form-token-input-2" value="open"><input id="api-token-input" value="secret">',
  ],
  ['a code in boxes', `<input value="open">${boxes(6, 'secret')}<input value="open">`],
  ['initials and a puzzle', `${boxes(2, 'open')}<input value="open">${boxes(30, 'open')}`],
])('a field without a label is known by %s', (_what, html) => {
  document.body.innerHTML = html;
  const fields = [...document.querySelectorAll<HTMLInputElement>('input:not([type]), textarea')];
  expect(fields.map((field) => (isSecretField(field) ? 'secret' : 'open'))).toEqual(
    fields.map(({ value }) => value),
  );
});

test('what stands in a field says nothing of what it is for', () => {
  const letter = '<textarea>Hi Bob, the wifi password is Katze77.</textarea>';
  document.body.innerHTML = `<label>Message ${letter}</label><label>Password hint ${letter}</label>`;
  expect([...document.querySelectorAll('textarea')].map((field) => isSecretField(field))).toEqual([
    false,
    true,
  ]);
});
