import { render } from 'preact';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { DialogOptions } from '../../contracts/core/orvan-dialog.ts';
import { flushSync } from '../core/flush-sync.ts';
import { DialogCard } from './dialog-card.tsx';
import { createOrvanDialog } from './orvan-dialog.tsx';

function ask(options: DialogOptions) {
  const root = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => root.remove());
  const dialog = createOrvanDialog(root);
  const answers = { onConfirm: vi.fn(), onCancel: vi.fn(), onDraftChange: vi.fn() };
  dialog.open({ ...answers, ...options });
  const find = <Kind extends HTMLElement = HTMLInputElement>(selector: string) =>
    root.querySelector<Kind>(selector)!;
  const enter = (selector: string, value: string) => {
    find(selector).value = value;
    find(selector).dispatchEvent(new InputEvent('input', { bubbles: true }));
  };
  const confirm = () => find('.dialog-confirm').click();
  return { ...answers, root, dialog, find, enter, confirm };
}

test('a filled card answers with everything as it was typed, and tells its draft meanwhile', () => {
  const { onConfirm, onDraftChange, enter, find, confirm } = ask({
    inputLabel: 'Not shown beside fields',
    inputFields: [
      { name: 'site', required: true },
      { name: 'note', multiline: true, value: 'kept' },
    ],
    colorLabel: 'Color',
    colorValue: 'purple',
    choices: [{ value: 'a' }, { value: 'b' }],
    selectedChoices: ['b'],
    optionLabel: 'Remember',
  });
  expect(find('[data-dialog-input]')).toBeNull();
  confirm();
  expect(onConfirm).not.toHaveBeenCalled();
  expect(document.activeElement).toBe(find('[data-orvan-dialog-field="site"]'));

  enter('[data-orvan-dialog-field="site"]', ' a.example ');
  expect(onDraftChange).toHaveBeenLastCalledWith({
    inputValue: '',
    values: { site: ' a.example ', note: 'kept' },
    selectedChoices: ['b'],
    optionChecked: false,
    colorValue: '#8b3dff',
  });
  enter('[data-dialog-color-code]', '#12');
  confirm();
  expect(onConfirm).not.toHaveBeenCalled();
  enter('[data-dialog-color-code]', '#12ABEF');
  find('[data-dialog-option]').click();
  confirm();
  expect(onConfirm.mock.lastCall?.[0]).toMatchObject({
    confirmed: true,
    value: '',
    values: { site: ' a.example ', note: 'kept' },
    choices: ['b'],
    optionChecked: true,
    color: '#12abef',
  });
});

test.each([[[]], [[{ name: 'to' }]]])(
  'whoever comes back to a half-filled card goes on behind the last word',
  async (empty) => {
    const inputFields = [
      { name: 'site', value: 'https://a.example' },
      { name: 'tone', value: 'Dry' },
      ...empty,
    ];
    const { find } = ask({ inputFields, isBegun: true });
    const tone = find('[data-orvan-dialog-field="tone"]');
    await vi.waitFor(() => expect(document.activeElement).toBe(tone));
    expect(tone.selectionStart).toBe(3);
  },
);

test('Escape says no to a question, and to nothing that comes back from beneath it', () => {
  const { onCancel, find } = ask({ title: 'Delete?' });
  const press = new KeyboardEvent('keydown', { key: 'Escape', bubbles: true, cancelable: true });
  find('.dialog-cancel').dispatchEvent(press);
  expect(onCancel).toHaveBeenCalledOnce();
  expect(press.defaultPrevented).toBe(true);
});

test('a text that is asked about stands before the caret', async () => {
  const { find } = ask({ inputLabel: 'Address', inputValue: 'tea.example' });
  const field = find('[data-dialog-input]');
  await vi.waitFor(() => expect(document.activeElement).toBe(field));
  expect(field.selectionStart).toBe(11);
});

test('a text that may hold several lines keeps them, and Enter still answers', () => {
  const { onConfirm, find, enter } = ask({ inputLabel: 'Background', inputType: 'lines' });
  enter('[data-dialog-input]', 'Baker\nPilot');
  const press = (shiftKey: boolean) =>
    find('[data-dialog-input]').dispatchEvent(
      new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, shiftKey }),
    );
  press(true);
  expect(onConfirm).not.toHaveBeenCalled();
  press(false);
  expect(onConfirm.mock.lastCall?.[0].value).toBe('Baker\nPilot');
});

test('a slip in an email address is told beside it, and the card stays', async () => {
  const { onConfirm, find, enter, confirm } = ask({ inputLabel: 'Email address', inputType: 'email' });
  for (const slip of ['ann', 'ann@example']) {
    enter('[data-dialog-input]', slip);
    await vi.waitFor(() => expect(find('[role=alert]')).toBeNull());
    confirm();
    await vi.waitFor(() => expect(find('[role=alert]').textContent).toBe('Enter a valid email address.'));
  }
  expect(onConfirm).not.toHaveBeenCalled();
  enter('[data-dialog-input]', ' ann@example.com ');
  confirm();
  expect(onConfirm).toHaveBeenCalledOnce();
});

test('a required choice holds the answer back, by button and by Enter', async () => {
  const { onConfirm, find, confirm } = ask({
    inputLabel: 'Name',
    choices: [{ value: 'a' }],
    choicesRequired: true,
  });
  const enterKey = new KeyboardEvent('keydown', { key: 'Enter', bubbles: true });
  expect(find('.dialog-confirm').disabled).toBe(true);
  find('[data-dialog-input]').dispatchEvent(enterKey);
  expect(onConfirm).not.toHaveBeenCalled();
  find('[data-dialog-choice]').click();
  await vi.waitFor(() => expect(find('.dialog-confirm').disabled).toBe(false));
  confirm();
  expect(onConfirm.mock.lastCall?.[0].choices).toEqual(['a']);
});

test('choices that are buttons answer at once, and only a choice or a way out remains', () => {
  const { onConfirm, onCancel, find, root } = ask({
    choiceButtons: true,
    choices: [{ value: 'a', label: 'A' }],
  });
  expect([...root.querySelectorAll('button')].map((button) => button.className)).toEqual([
    'orvan-dialog-backdrop',
    'dialog-choice-button',
  ]);
  find('.dialog-choice-button').click();
  expect(onConfirm).toHaveBeenCalledWith({ confirmed: true, value: '', values: {}, choices: ['a'] });
  find('.orvan-dialog-backdrop').click();
  expect(onCancel).toHaveBeenCalledOnce();
});

test('a destructive action is confirmed on a card of its own, with what becomes of the rest', async () => {
  const { onConfirm, root, find } = ask({
    dangerAction: {
      label: 'Delete',
      confirmOptions: {
        options: [
          { value: 'move', select: { choices: [{ value: 'work' }, { value: 'home' }] } },
          { value: 'close' },
        ],
      },
    },
  });
  find('.dialog-danger-trigger').click();
  await vi.waitFor(() => expect(find('select')).not.toBeNull());
  const press = () => root.querySelector<HTMLElement>('.ui-button--danger')?.click();
  press();
  expect(onConfirm.mock.lastCall?.[0]).toMatchObject({
    dangerConfirmed: true,
    dangerChoice: 'move',
    dangerSelect: 'work',
  });
  find('input[value="close"]').click();
  await vi.waitFor(() => expect(find('select')).toBeNull());
  press();
  expect(onConfirm.mock.lastCall?.[0]).toMatchObject({ dangerChoice: 'close', dangerSelect: '' });
});

test('a question of a page shows only while that page is in front', () => {
  const { dialog, find } = ask({});
  dialog.open({ title: 'For a page', owner: { browserViewId: 'v1' } });
  expect([dialog.isOpen(), find('#orvan-dialog').hidden]).toEqual([false, true]);
  let shown = { browserViewId: 'v1', tabId: 't', documentKind: 'page' };
  const ownership = dialog.createOwnership({
    currentDocument: () => shown,
    onVisibility: dialog.setVisible,
  });
  ownership.open({ browserViewId: 'v1' });
  expect(find('#orvan-dialog').hidden).toBe(false);
  for (const change of [{ browserViewId: 'v2' }, { documentKind: 'home' }]) {
    shown = { ...shown, ...change };
    ownership.sync();
    expect(dialog.isOpen()).toBe(false);
    shown = { browserViewId: 'v1', tabId: 't', documentKind: 'page' };
    ownership.sync();
    expect(dialog.isOpen()).toBe(true);
  }
  ownership.close();
  expect(ownership.isVisible()).toBe(false);
});

test('a question within a conversation leaves the keyboard with whoever may be about to write', async () => {
  const composer = document.body.appendChild(document.createElement('textarea'));
  const root = document.body.appendChild(document.createElement('div'));
  onTestFinished(() => document.body.replaceChildren());
  const question = { choiceButtons: true, choices: [{ value: 'a', label: 'A' }] };
  const show = async () => {
    render(null, root);
    flushSync(() => render(<DialogCard {...question} inline />, root));
    await new Promise((resolve) => requestAnimationFrame(resolve));
    return document.activeElement;
  };
  composer.focus();
  expect(await show()).toBe(composer);
  composer.blur();
  expect(await show()).toBe(root.querySelector('.dialog-card'));
});
