import { expect, it } from 'vitest';
import type { TaskTabSnapshot } from '../../../../contracts/globals/task-tabs.ts';
import type { TaskResult } from '../../../../contracts/tasks/task-turn.ts';
import { normalizeRestoredConversationHistory } from './restored-conversation.ts';

const site = 'https://shop.example/';
const image = { assetId: 'a'.repeat(32), width: 5000, height: 10 };
const done: TaskResult = { status: 'completed', assistantMessage: 'Answer' };

/** Messages as one text each: what the user says begins with "?". */
const saved = (...texts: readonly string[]) =>
  texts.map((text) =>
    text.startsWith('?') ? { role: 'user', text: text.slice(1) } : { role: 'assistant', text },
  );

it.each<[string, string[], TaskResult, string[], TaskTabSnapshot['browserContext']?]>([
  [
    'who asks the same twice finds both answers',
    ['?Hi', 'Answer', '?Hi', 'Answer'],
    done,
    ['?Hi', 'Answer', '?Hi', 'Answer'],
  ],
  ['blank messages are left out', ['?Hi', ' ', 'Answer'], done, ['?Hi', 'Answer']],
  ['a missing answer comes from the result', ['?Hi'], done, ['?Hi', 'Answer']],
  ['but not from that of an earlier question', ['?Hi', 'Answer', '?More'], done, ['?Hi', 'Answer', '?More']],
  ['nor while it is being worked on', ['?Hi'], { ...done, status: 'working' }, ['?Hi']],
  ['a missing request is the command', ['Answer'], done, ['?The command', 'Answer']],
  [
    'unless the agent spoke first',
    ['Answer'],
    { ...done, execution: { initialMessageRole: 'assistant' } },
    ['Answer'],
  ],
  [
    'or steps were recorded beside a page',
    ['What would you like to know?', 'Answer'],
    { ...done, execution: { action: 'recorded_workflow_replay' } },
    ['What would you like to know?', 'Answer'],
  ],
  [
    'nobody is asked for the website that was named next',
    ['?Buy it', 'Which website?', `?${site}`, 'Answer'],
    { ...done, pendingTask: { action: 'sandboxed_browser_steps', awaitingWebsite: false } },
    ['?Buy it', `?${site}`, 'Answer'],
    { kind: 'task', url: site },
  ],
  [
    'what is said while an app is connected stays in its order',
    ['?Connect', 'Answer', '?notes.example'],
    { ...done, execution: { action: 'mcp_connection_input', mcpConnectionState: { stage: 'url' } } },
    ['?Connect', 'Answer', '?notes.example'],
  ],
  [
    'nor does an answered form ask again',
    ['?Posts', 'Fill in the details.', '?An article'],
    { ...done, status: 'needs_input', execution: { action: 'workflow_input' } },
    ['?Posts', 'Fill in the details.', '?An article'],
  ],
])('%s', (_rule, given, result, shown, context = null) => {
  const texts = { redactSensitiveTaskText: String, resultConversationMessage: () => 'Answer' };
  const restored = normalizeRestoredConversationHistory(
    saved(...given),
    'The command',
    result,
    context,
    texts,
  );
  expect(restored.map(({ role, text }) => (role === 'user' ? `?${text}` : text))).toEqual(shown);
});

it('shows an answer with its sources and its image, as far as they are sound', () => {
  const messages = [
    { role: 'user', text: 'Draw', generatedImage: image },
    { role: 'assistant', text: 'Answer', sources: [{ url: site }], generatedImage: { assetId: '../x' } },
  ];
  const execution = { ok: true, action: 'generate_image' as const, generatedImage: image };
  const texts = { redactSensitiveTaskText: String, resultConversationMessage: () => 'Answer' };
  expect(normalizeRestoredConversationHistory(messages, '', { ...done, execution }, null, texts)).toEqual([
    { role: 'user', text: 'Draw', actions: [] },
    {
      role: 'assistant',
      text: 'Answer',
      actions: [],
      sources: [{ url: site }],
      generatedImage: { ...image, width: null },
    },
  ]);
});
