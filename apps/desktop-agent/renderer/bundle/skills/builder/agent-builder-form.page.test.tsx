import { render } from 'preact';
import { act } from 'preact/test-utils';
import { expect, test, vi } from 'vitest';
import { AgentBuilderForm } from './agent-builder-form.tsx';

test('the form says that a change is saved only when it is', () => {
  const draft = { id: 'draft-1', agentId: null, profile: {}, messages: [] };
  const act = vi.fn();
  const actions = { onUpdate: act, onLeave: act, onSave: act, onPreview: act };
  const shown = (error: string) => {
    render(
      <AgentBuilderForm draft={draft as never} busy={false} error={error} {...actions} />,
      document.body,
    );
    return document.body.textContent;
  };
  expect(shown('')).toContain('Saved locally');
  expect(shown('The disk is full.')).toContain('The disk is full.');
  expect(document.body.textContent).not.toContain('Saved locally');
});

test('who presses "Save agent" has not left the field, so nothing unseen comes into it', () => {
  const draft = { id: 'draft-1', agentId: null, profile: {}, messages: [] };
  const [act, onLeave] = [vi.fn(), vi.fn()];
  const actions = { onUpdate: act, onLeave, onSave: act, onPreview: act };
  render(<AgentBuilderForm draft={draft as never} busy={false} error="" {...actions} />, document.body);
  const turnTo = (name: string) => {
    const buttons = [...document.querySelectorAll('button')];
    const relatedTarget = buttons.find(({ textContent }) => textContent === name) ?? null;
    const field = document.querySelector('input');
    field?.dispatchEvent(new FocusEvent('focusout', { bubbles: true, relatedTarget }));
    return onLeave.mock.calls.length;
  };
  // The draft still lacks all, so "Save agent" is out of use, as it is while it saves.
  const save = document.querySelector('[type=submit]');
  save?.dispatchEvent(new FocusEvent('focusout', { bubbles: true }));
  expect([turnTo('Save agent'), turnTo('Preview')]).toEqual([0, 1]);
});

test('Enter in a conversation starter leads to the next one, and does not save the agent', async () => {
  const draft = { id: 'draft-2', agentId: null, profile: { starters: ['One'] }, messages: [] };
  const done = vi.fn();
  const actions = { onUpdate: done, onLeave: done, onSave: done, onPreview: done };
  const form = <AgentBuilderForm key="starters" draft={draft as never} busy={false} error="" {...actions} />;
  await act(() => render(form, document.body));
  const starters = () => [...document.querySelectorAll<HTMLInputElement>('input[name="starters"]')];
  const press = (key: string) => {
    const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
    return document.activeElement?.dispatchEvent(event);
  };
  starters()[0]?.focus();
  expect([press('Tab'), press('Enter')]).toEqual([true, false]);
  expect([starters().length, starters().indexOf(document.activeElement as never)]).toEqual([2, 1]);
  // Nothing was written there yet.
  expect([press('Enter'), starters().length]).toEqual([false, 2]);
  starters()[0]?.focus();
  press('Enter');
  expect([starters().length, starters().indexOf(document.activeElement as never)]).toEqual([2, 1]);
  // The same twice is stored as one: the other would look like changed by somebody else.
  await act(() => {
    starters()[1]!.value = 'One';
    starters()[1]!.dispatchEvent(new Event('input', { bubbles: true }));
  });
  expect(done).toHaveBeenLastCalledWith({ starters: ['One'] }, expect.anything());
  expect(starters()).toHaveLength(2);
});
