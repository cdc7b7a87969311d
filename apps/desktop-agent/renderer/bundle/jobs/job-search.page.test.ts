import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { JobSearchChatRequest, JobSearchState } from '#shared/jobs/job-search.ts';
import type { JobSearchChatSources } from '../../contracts/jobs/job-search-chat.ts';
import type { AgentPanel } from '../../contracts/skills/agent-preferences.ts';
import { registerFeature } from '../core/registry.ts';
import { createController } from './job-search-chat.ts';

const panel = {
  render: vi.fn<(panel: unknown) => void>(),
  clear() {},
  setDisabled() {},
  setStatus() {},
  configureConversation() {},
  conversationAvailable: () => false,
  toggleConversation: () => false,
};
registerFeature('agentPreferences', panel);
const shownPanel = () => panel.render.mock.lastCall?.[0] as AgentPanel;

const place = document.createElement('div');
place.id = 'job-search-chat-controls';
beforeEach(() => document.body.append(place));
afterEach(() => place.remove());

const choices = [{ id: 'search', label: 'Search' }];
const state = {
  stage: 'background',
  inputs: { roles: ['Pilot'] },
  presentation: { choices },
} as unknown as JobSearchState;
const button = (label: string) =>
  [...place.querySelectorAll('button')].find(({ textContent }) => textContent === label);

function openController(api: Record<string, unknown> = {}) {
  const asked: JobSearchChatRequest[] = [];
  const sources = {
    task: {
      capture: () => ({ taskId: 'task', epoch: 0 }),
      isCurrent: () => true,
      snapshot: () => ({ currentTaskId: 'task' }),
      hasPendingTurn: vi.fn(() => false),
      isPrivate: () => false,
    },
    chat: {
      async request(body: JobSearchChatRequest) {
        asked.push(body);
        return { ok: true, assistantMessage: 'Not an address.', execution: { jobSearchState: state } };
      },
      renderStreamDelta: () => {},
      runTurn: vi.fn(async (_message: string, { execute }) => execute(new AbortController().signal, {})),
    },
    api: {
      async json(path: string) {
        if (path in api) return api[path];
        throw new Error('Not now.');
      },
    },
    openDialog: async () => ({}),
  } as unknown as JobSearchChatSources;
  return { ...createController(sources), sources, asked };
}

it('offers what the agent allows, and sends the choice with the state', async () => {
  const { render, asked, sources } = openController();
  render(state);
  button('Search')?.click();
  await vi.waitFor(() => expect(asked).toMatchObject([{ state, choice: 'search', taskId: 'task' }]));
  expect(sources.chat.runTurn).toHaveBeenCalledWith('Search', expect.anything());
  render({ ...state, stage: 'searching' });
  expect(button('Search')).toBeUndefined();
  render(null);
  expect([place.childElementCount, place.hasAttribute('data-job-search-active')]).toEqual([0, false]);
});

it('goes on from what the turn before has come to', async () => {
  const { render, asked, sources } = openController();
  render(state);
  render({ ...state, stage: 'searching' });
  let run = () => {};
  sources.chat.runTurn = async (_message, { execute }) => {
    run = () => void execute?.(new AbortController().signal, {} as never);
  };
  await shownPanel().onSchedule?.('daily');
  const results = { ...state, stage: 'results' };
  render(results);
  render({ ...results, stage: 'searching' });
  run();
  expect(asked).toMatchObject([{ state: results, choice: 'daily' }]);
});

it('keeps a background in the words it was given, and goes on when it was asked for', async () => {
  const { render, asked, sources } = openController({ '/api/job-search/schedule?taskId=task': {} });
  render({ ...state, stage: 'results' });
  await shownPanel().onSave('experience', 'I flew.');
  expect(sources.chat.runTurn).not.toHaveBeenCalled();
  render(state);
  await shownPanel().onSave('experience', 'I flew gliders.');
  expect(asked).toMatchObject([
    { preferenceUpdates: { experience: 'I flew.' } },
    { preferenceUpdates: { experience: 'I flew gliders.' } },
    { state },
  ]);
  expect(asked.some(({ message }) => message)).toBe(false);
});

it('refuses a résumé that is too large, and takes the same file again', async () => {
  const { render } = openController({
    '/api/config/product-policy/resumeProcessing': { policy: { uploadBytes: 3 } },
  });
  render(state);
  const chooser = place.querySelector('input');
  for (const _try of [1, 2]) {
    Object.defineProperty(chooser, 'files', { value: [new File(['four'], 'cv.txt')], configurable: true });
    chooser?.dispatchEvent(new Event('change', { bubbles: true }));
    await vi.waitFor(() => expect(place.textContent).toContain('Choose a resume under 3 bytes.'));
    expect(chooser?.value).toBe('');
    await vi.waitFor(() => expect(chooser?.disabled).toBe(false));
  }
});

it('shows a changed wish as the runtime keeps it, without a message', async () => {
  const before = Promise.withResolvers();
  const api: Record<string, unknown> = { '/api/job-search/schedule?taskId=task': before.promise };
  const { render, sources, asked } = openController(api);
  render(state);
  api['/api/job-search/schedule?taskId=task'] = { inputs: { locations: ['Oslo', 'Bergen'] } };
  await shownPanel().onSave('locations', ['Oslo']);
  expect(asked).toMatchObject([{ state, preferenceUpdates: { locations: ['Oslo'] } }]);
  // What was asked before the change is answered only now.
  before.resolve({ inputs: {} });
  await new Promise((done) => setTimeout(done));
  expect(shownPanel().fields.find(({ id }) => id === 'locations')?.value).toEqual(['Oslo', 'Bergen']);
  await expect(shownPanel().onSave('linkedinUrl', 'example.com')).rejects.toThrow('Not an address.');
  expect(sources.chat.runTurn).not.toHaveBeenCalled();
  // Whoever has turned to another task meanwhile has still made the wish for this one.
  Object.assign(sources.task, { capture: () => ({ taskId: 'another', epoch: 1 }), isCurrent: () => false });
  await shownPanel().onSave('locations', ['Oslo', 'Bodø']);
  expect(asked.at(-1)).toMatchObject({ taskId: 'task' });
});

it('tells the panel of the background, the résumé and the schedule', async () => {
  // It was made in another conversation.
  const schedule = { cadence: 'weekly', time: '09:00', timeZone: 'UTC', weekday: 1, roles: ['Cook'] };
  const { render } = openController({
    '/api/job-search/resume': { resume: { id: 'r', filename: 'cv.pdf' } },
    '/api/job-search/schedule?taskId=task': { schedule },
  });
  render({ ...state, inputs: { resumeId: 'r' } });
  expect(shownPanel().schedule?.status).toBe('Loading schedule…');
  await vi.waitFor(() => expect(shownPanel().schedule?.timingLabel).toBe('09:00 · UTC · Monday · Cook'));
  const field = (id: string) => shownPanel().fields.find((one) => one.id === id);
  expect([field('resume')?.value, field('experience')]).toMatchObject(['cv.pdf', { editable: false }]);

  openController().render(state);
  await vi.waitFor(() => expect(shownPanel().schedule?.status).toBe('Schedule unavailable'));
  expect(field('resume')?.value).toBe('No resume uploaded');
});
