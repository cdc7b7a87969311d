import { act } from 'preact/test-utils';
import { beforeEach, expect, test, vi } from 'vitest';
import type { PanelDescriptor } from '../../../contracts/skills/agent-preferences.ts';
import { registerFeature, registry } from '../../core/registry.ts';
import { createAgentPreferences } from './agent-preferences.tsx';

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
const button = (text: string) =>
  [...document.querySelectorAll('button')].find((one) => one.textContent === text);

async function type(field: HTMLInputElement, text: string): Promise<void> {
  await act(() => {
    field.value = text;
    field.dispatchEvent(new InputEvent('input', { bubbles: true }));
  });
  await act(() => field.form?.requestSubmit());
}

test('a list takes each text once, and none beyond its limit', async () => {
  const onSave = vi.fn(async () => {});
  const preferences = await show({ agentName: 'Jobs', fields: [{ ...roles, value: ['Pilot'] }], onSave });
  await type(find('Add Roles'), ' PILOT ');
  expect(onSave).not.toHaveBeenCalled();
  await type(find('Add Roles'), ' Sea   captain ');
  expect(onSave.mock.calls).toEqual([['roles', ['Pilot', 'Sea captain']]]);
  await act(() =>
    preferences.render({ agentName: 'Jobs', fields: [{ ...roles, value: ['a', 'b'] }], onSave }),
  );
  expect(find('Add Roles').disabled).toBe(true);
});

test('a text that could not be saved stays in its editor, also when the agent’s state changes', async () => {
  const onSave = vi.fn().mockRejectedValue(new Error('Not now.'));
  const preferences = await show({ agentName: 'Jobs', fields: [about], onSave });
  await act(() => find('Edit About').click());
  await type(document.querySelector('textarea') as never, 'New');
  expect(document.querySelector('[role=alert]')?.textContent).toBe('Not now.');
  await act(() => preferences.setStatus('Working', { busy: true }));
  expect(document.querySelector('textarea')?.value).toBe('New');
  expect(button('Apply changes')?.disabled).toBe(true);
  // The agent has learned something else meanwhile.
  const learned = { agentName: 'Jobs', fields: [{ ...about, value: 'Newer' }], onSave };
  await act(() => preferences.render(learned));
  expect(document.querySelector('textarea')?.value).toBe('New');
  await act(() => preferences.render({ ...learned, taskId: 'another' }));
  expect(document.querySelector('textarea')).toBeNull();
});

test('only a text that the agent can do without is emptied', async () => {
  const onSave = vi.fn(async () => {});
  for (const canBeEmptied of [false, true]) {
    await show({ agentName: 'Jobs', fields: [{ ...about, canBeEmptied }], onSave });
    await act(() => find('Edit About').click());
    await type(document.querySelector('textarea') as never, ' ');
    expect(onSave.mock.calls).toEqual(canBeEmptied ? [['about', '']] : []);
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
