import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';

import { pageCover } from './page-cover.ts';
import { Popover } from './popover.tsx';

const noPage = { hide: async () => {}, show() {}, open() {}, hasKeyboard: () => false, giveKeyboard() {} };

test('a popover outlives the return of the keyboard to the window, but not a focus elsewhere', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  const onDismiss = vi.fn();
  const page = (open: boolean) => (
    <>
      <button type="button" id="before" />
      <button type="button" id="other" />
      <Popover open={open} anchor={null} role="status" onDismiss={onDismiss} />
    </>
  );
  await act(() => render(page(false), place));
  const before = document.getElementById('before');
  before?.focus();
  await act(() => render(page(true), place));

  before?.dispatchEvent(new FocusEvent('focusin', { bubbles: true, composed: true }));
  expect(onDismiss).not.toHaveBeenCalled();
  document.getElementById('other')?.focus();
  expect(onDismiss).toHaveBeenCalledWith('focus');
  await act(() => render(null, place));
});

test.each([
  ['the web page', true, 'body'],
  ['this page', false, 'button'],
])('Escape leaves the keyboard to %s when that had it before', async (_, hasKeyboard, focused) => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  pageCover.configure({ ...noPage, hasKeyboard: () => hasKeyboard });
  const page = (open: boolean) => (
    <>
      <button type="button" id="opener" />
      <Popover open={open} anchor="opener" role="status" onDismiss={() => {}} />
    </>
  );
  await act(() => render(page(false), place));
  const opener = document.getElementById('opener') as HTMLElement;
  opener.checkVisibility = () => true;
  // As a click does.
  opener.focus();
  await act(() => render(page(true), place));
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  expect(document.activeElement?.localName).toBe(focused);
  await act(() => render(null, place));
});

test('whoever opens a menu with the mouse while writing goes on in their field after Escape', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  pageCover.configure(noPage);
  const page = (open: boolean) => (
    <>
      <textarea />
      <button type="button" id="opener" />
      <Popover open={open} anchor="opener" role="status" onDismiss={() => {}} />
    </>
  );
  await act(() => render(page(false), place));
  const [field, opener] = place.querySelectorAll<HTMLElement>('textarea, button');
  for (const one of [field, opener]) if (one) one.checkVisibility = () => true;
  field?.focus();
  opener?.dispatchEvent(new MouseEvent('mousedown', { bubbles: true }));
  opener?.focus();
  await act(() => render(page(true), place));
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  expect(document.activeElement).toBe(field);
  await act(() => render(null, place));
});

test('Escape closes what has opened by itself, and whoever writes meanwhile goes on', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  pageCover.configure(noPage);
  const onDismiss = vi.fn();
  await act(() =>
    render(
      <>
        <textarea />
        <button type="button" id="opener" />
        <Popover open anchor="opener" role="status" opensItself="unasked" onDismiss={onDismiss} />
      </>,
      place,
    ),
  );
  const opener = document.getElementById('opener') as HTMLElement;
  opener.checkVisibility = () => true;
  const field = place.querySelector('textarea');
  field?.focus();
  onDismiss.mockClear();
  field?.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true }));
  expect(onDismiss).toHaveBeenCalledExactlyOnceWith('escape');
  expect(document.activeElement).toBe(field);
  await act(() => render(null, place));
});

test('what stays open beside the web page hides nothing of it, and closes with a press there', async () => {
  const place = document.createElement('main');
  document.body.replaceChildren(place);
  const [hide, giveKeyboard, onDismiss] = [vi.fn(async () => {}), vi.fn(), vi.fn()];
  pageCover.configure({ ...noPage, hide, giveKeyboard, hasKeyboard: () => true });
  await act(() =>
    render(
      <Popover open besidePage anchor={null} role="dialog" aria-label="List" {...{ onDismiss }} />,
      place,
    ),
  );
  expect(hide).not.toHaveBeenCalled();
  // Else the page would get the keyboard back at once, and Escape with it.
  expect(document.activeElement?.getAttribute('aria-label')).toBe('List');

  pageCover.pageTookKeyboard();
  expect(onDismiss).toHaveBeenLastCalledWith('left');
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', cancelable: true }));
  expect(onDismiss).toHaveBeenLastCalledWith('escape');
  expect(giveKeyboard).toHaveBeenCalledOnce();
  await act(() => render(null, place));
});
