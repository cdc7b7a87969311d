import { act } from 'preact/test-utils';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { UnsentFieldTexts } from '#shared/tasks/unsent-text.ts';
import type { PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { registerFeature, registry } from '../../core/registry.ts';
import { createAgentPreferences } from './agent-preferences.tsx';

Element.prototype.checkVisibility ??= () => true;

const closeAsk = vi.fn();
if (!registry.getFeature('settingsAsk')) registerFeature('settingsAsk', { open: () => closeAsk } as never);

beforeEach(() => {
  document.body.innerHTML = '<aside id="agent-preferences"></aside>';
});

const roles = {
  id: 'roles',
  label: 'Roles',
  editor: 'token-list',
  value: ['Data  Pilot'],
  maxItems: 2,
} as const;
const about = { id: 'about', label: 'About', value: 'Old', editable: true };

async function show(panel: PanelDescriptor) {
  const preferences = createAgentPreferences();
  await act(() => preferences.render(panel));
  return preferences;
}

const find = <Found extends HTMLElement = HTMLInputElement>(label: string) =>
  document.querySelector<Found>(`[aria-label="${label}"]`)!;
const editor = () => document.querySelector('textarea') as unknown as HTMLInputElement;
const button = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent === text);

const write = (field: HTMLInputElement, text: string) =>
  act(() => {
    field.value = text;
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });

async function type(field: HTMLInputElement, text: string): Promise<void> {
  await write(field, text);
  await act(() => field.form?.requestSubmit());
}

test('a list takes each text once, and none beyond its limit', async () => {
  const onSave = vi.fn(async () => {});
  const preferences = await show({ agentName: 'Jobs', fields: [{ ...roles, value: ['Pilot'] }], onSave });
  await type(find('Add Roles'), ' PILOT ');
  expect(onSave).not.toHaveBeenCalled();
  await write(find('Add Roles'), ' Sea   captain ');
  button('Add')?.focus();
  await act(() => button('Add')?.click());
  expect(onSave.mock.calls).toEqual([['roles', ['Pilot', 'Sea captain']]]);
  expect(document.activeElement).toBe(find('Add Roles'));
  await act(() =>
    preferences.render({ agentName: 'Jobs', fields: [{ ...roles, value: ['a', 'b'] }], onSave }),
  );
  expect(find('Add Roles').disabled).toBe(true);
});

test('whoever adds several does not wait for the first, and a refusal loses none', async () => {
  const first = Promise.withResolvers<void>();
  const onSave = vi.fn(async () => {});
  onSave.mockReturnValueOnce(first.promise).mockRejectedValueOnce(new Error('Not now.'));
  const panel = { agentName: 'Jobs', taskId: 'several', onSave };
  const places = (value: readonly string[]) => ({ ...panel, fields: [{ ...roles, maxItems: 8, value }] });
  const preferences = await show(places([]));
  const box = find('Add Roles');
  for (const place of ['Berlin', 'London', 'Paris']) await type(box, place);
  expect(onSave.mock.calls).toEqual([['roles', ['Berlin']]]);
  await act(() => preferences.render(places(['Berlin'])));
  await act(() => first.resolve());
  await vi.waitFor(() => expect(button('Retry')).toBeTruthy());
  expect(document.querySelector('ul')?.textContent).toBe('BerlinLondon (not saved)Paris (not saved)');
  await act(() => button('Retry')?.click());
  const all = ['roles', ['Berlin', 'London', 'Paris']];
  expect(onSave.mock.calls).toEqual([['roles', ['Berlin']], all, all]);
});

test('what stands half-written in a panel is there again when the panel is', async () => {
  const { promise, resolve } = Promise.withResolvers<void>();
  const onSave = vi.fn(() => promise);
  const panel = { agentName: 'Jobs', taskId: 'left', fields: [roles, about], onSave };
  const preferences = await show(panel);
  await act(() => find('Edit About').click());
  await write(editor(), 'Half');
  await write(find('Add Roles'), 'Sea');
  await act(() => preferences.clear());
  await act(() => preferences.render({ ...panel, taskId: 'another' }));
  expect([editor(), find('Add Roles').value]).toEqual([null, '']);
  await act(() => preferences.render(panel));
  expect([editor().value, find('Add Roles').value]).toEqual(['Half', 'Sea']);

  await act(() => button('Apply changes')?.click());
  await write(editor(), 'Half and more');
  resolve();
  await vi.waitFor(() => expect(button('Apply changes')).toBeTruthy());
  expect(onSave.mock.calls).toEqual([['about', 'Half', 'Old']]);
  expect(editor().value).toBe('Half and more');
  await act(() => button('Apply changes')?.click());
  await vi.waitFor(() => expect(editor()).toBeNull());
  expect(onSave.mock.lastCall).toEqual(['about', 'Half and more', 'Half']);
});

test('what is half-written in a panel outlives the application, with what it was written over', async () => {
  const kept = new Map<string, UnsentFieldTexts>();
  vi.stubGlobal('orvanBrowser', {
    keepUnsentFields: (form: string, fields: UnsentFieldTexts) => kept.set(form, fields),
    readUnsentFields: async (form: string) => ({ ok: true, fields: kept.get(form) ?? {} }),
  });
  onTestFinished(() => void vi.unstubAllGlobals());
  const onSave = vi.fn(async () => {});
  const onSchedule = vi.fn(async () => {});
  const schedule = {
    status: 'Daily',
    disabled: false,
    editableTime: true,
    choices: [],
    cadenceChoices: [{ id: 'daily', label: 'Daily' }],
    value: { cadence: 'daily', timeZone: 'UTC' },
  };
  const panel = (value: string): PanelDescriptor => ({
    agentName: 'Jobs',
    taskId: 'kept',
    keepsDrafts: true,
    fields: [{ ...about, value }],
    schedule,
    onSave,
    onSchedule,
  });
  const time = () => document.querySelector<HTMLInputElement>('input[type="time"]')!;
  await show(panel(''));
  await act(() => find('Edit About').click());
  await write(editor(), 'Near water');
  await act(() => button('Set time')?.click());
  await write(time(), '19:45');

  vi.resetModules();
  document.body.innerHTML = '<aside id="agent-preferences"></aside>';
  const restarted = await import('./agent-preferences.tsx');
  await act(() => restarted.createAgentPreferences().render(panel('Part time')));
  await vi.waitFor(() => expect([editor()?.value, time()?.value]).toEqual(['Near water', '19:45']));
  expect(time().closest('details')?.open).toBe(true);
  await act(() => button('Apply changes')?.click());
  expect(onSave).toHaveBeenCalledWith('about', 'Near water', '');
  await vi.waitFor(() => expect(button('Review schedule')?.disabled).toBe(false));
  await act(() => button('Review schedule')?.click());
  expect(onSchedule).toHaveBeenCalledWith('daily', { time: '19:45', timeZone: 'UTC', weekday: null });
});

test('a text that could not be saved stays in its editor, also when the agent’s state changes', async () => {
  const onSave = vi.fn().mockRejectedValue(new Error('Not now.'));
  const refused = { agentName: 'Jobs', taskId: 'refused', fields: [about], onSave };
  const preferences = await show(refused);
  await act(() => find('Edit About').click());
  await type(document.querySelector('textarea') as never, 'New');
  expect(document.querySelector('[role=alert]')?.textContent).toBe('Not now.');
  await act(() => preferences.setStatus('Working', { busy: true }));
  expect(document.querySelector('textarea')?.value).toBe('New');
  expect(button('Apply changes')?.disabled).toBe(true);
  // The agent has learned something else meanwhile.
  await act(() => preferences.render({ ...refused, fields: [{ ...about, value: 'Newer' }] }));
  expect(document.querySelector('textarea')?.value).toBe('New');
});

test('only a text that the agent can do without is emptied', async () => {
  const onSave = vi.fn(async () => {});
  for (const canBeEmptied of [false, true]) {
    await show({
      agentName: 'Jobs',
      taskId: `${canBeEmptied}`,
      fields: [{ ...about, canBeEmptied }],
      onSave,
    });
    await act(() => find('Edit About').click());
    await type(document.querySelector('textarea') as never, ' ');
    expect(onSave.mock.calls).toEqual(canBeEmptied ? [['about', '', 'Old']] : []);
  }
});

test('a panel is cleared for its own agent, and only settings offer a conversation', async () => {
  const brief = { title: 'Jobs', description: '', capabilities: [] };
  const preferences = await show({ agentName: 'Jobs', brief });
  expect(find('Jobs information')).toBeTruthy();
  expect(preferences.toggleConversation()).toBe(false);
  await act(() => preferences.clear('Cookies'));
  expect(find('Jobs information')).toBeTruthy();
  await act(() =>
    preferences.render({ agentName: 'Cookies', presentation: 'settings', cookieControls: true }),
  );
  expect(find('Cookies preferences').dataset.settingsChat).toBe('open');
  await act(() => expect(preferences.toggleConversation()).toBe(true));
  expect(find('Cookies preferences').dataset.settingsChat).toBe('closed');
  await act(() => preferences.clear());
  expect(preferences.conversationAvailable()).toBe(false);
});

test('the panel over a conversation keeps the keyboard, and Escape closes it without one', async () => {
  document.body.insertAdjacentHTML('beforeend', '<textarea id="command"></textarea>');
  await show({ agentName: 'Jobs', fields: [about] });
  const panel = document.querySelector<HTMLElement>('.agent-panel')!;
  await act(() => button('Preferences')!.click());
  document.getElementById('command')!.focus();
  expect(panel.contains(document.activeElement)).toBe(true);

  (document.activeElement as HTMLElement).blur();
  await act(() => {
    document.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  });
  expect(panel.dataset.compact).toBeUndefined();
  document.getElementById('command')!.focus();
  expect(document.activeElement?.id).toBe('command');
});
