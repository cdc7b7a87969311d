import { membersOf } from '#shared/checks.ts';
import { createSequence } from '#shared/sequence.ts';
import type {
  TaskInputAnswer,
  TaskInputDescriptor,
  TaskInputInteraction,
  TaskInputInteractionSources,
  TaskInputOptions,
} from '../../../../contracts/tasks/answers/task-input.ts';
import type { TaskInteractionOwner } from '../../../../contracts/tasks/conversation/task-output.ts';
import { DISMISSED, isSecretInput } from './task-input.tsx';

const DISMISSALS = {
  cancel: ['Cancelled', 'Automation cancelled'],
  pause: ['Paused', 'You can return to this task later.'],
  none: ['', ''],
} as const;

/** Runs a task's question from start to end: in its conversation, in the other windows and in its saved copy. */
export function createTaskInputInteraction(sources: TaskInputInteractionSources): TaskInputInteraction {
  const { ownership, task, transcript, presentation, question } = sources;
  const latestOpening = new Map<string, object>();
  const inTurn = createSequence();

  const currentId = () => task.currentId() ?? '';
  const save = (taskId: string, asked: TaskInputDescriptor | null) =>
    sources.savePending(taskId, asked).catch(() => undefined);

  async function open(options: TaskInputOptions, owner = ownership.capture()): Promise<TaskInputAnswer> {
    if (!ownership.isCurrent(owner)) return DISMISSED;
    const { taskId } = owner;
    const opening = {};
    latestOpening.set(taskId, opening);
    const isLatest = () => latestOpening.get(taskId) === opening;
    const isWanted = () => isLatest() && ownership.isCurrent(owner);
    try {
      present(options, taskId);
      // The host moves the epoch when it takes the question, so the owner counts only from then on.
      let isPublished = false;
      const asked = question.ask(taskId, options, () => (isPublished ? isWanted() : isLatest()));
      const descriptor = question.describe(taskId);
      await publish(owner, descriptor);
      isPublished = true;
      if (!isLatest()) return DISMISSED;
      if (isWanted()) await save(taskId, descriptor);

      const answer = await asked;
      if (isWanted() && (await publish(owner, null)) && isWanted()) await save(taskId, null);
      if (answer.confirmed && isWanted()) appendAnswer(options, answer, taskId);
      else if (isLatest() && ownership.isVisible(owner)) showDismissal(options);
      return answer;
    } finally {
      if (taskId === currentId()) syncPresentation(question.describe(taskId)?.options);
      if (isLatest()) latestOpening.delete(taskId);
    }
  }

  function present(options: TaskInputOptions, taskId: string): void {
    if (taskId !== currentId()) {
      syncConversationPrompt(options, taskId);
      return;
    }
    presentation.showConversation(taskId);
    presentation.setTaskState('');
    presentation.setStatus(options.useComposer ? 'Reply in chat' : 'Use the fields of the question');
    syncConversationPrompt(options, taskId);
    syncPresentation(options);
    if (options.useComposer) presentation.inviteReply(options.composerPlaceholder || 'Reply here…');
  }

  function showDismissal({ dismissal }: TaskInputOptions): void {
    const [state, status] = DISMISSALS[dismissal ?? 'cancel'];
    presentation.setTaskState(state);
    presentation.setStatus(status);
  }

  /** False only when the host refuses: then another window has taken the task over. */
  function publish(owner: TaskInteractionOwner, asked: TaskInputDescriptor | null): Promise<boolean> {
    return inTurn(async () => {
      const options = asked ? undefined : { expectedEpoch: owner.epoch };
      const reply = await sources.publish(owner.taskId, asked, options)?.catch(() => null);
      const { ok, interactionEpoch } = membersOf(reply);
      const session = task.session(owner.taskId);
      // An owner whose task has moved on meanwhile must not come back to life.
      if (ok === true && typeof interactionEpoch === 'number' && session && ownership.isCurrent(owner)) {
        session.interactionEpoch = interactionEpoch;
        owner.epoch = interactionEpoch;
      }
      return ok !== false;
    });
  }

  function syncPresentation(options?: TaskInputOptions | null): void {
    presentation.setConnectionFormVisible(options?.hideComposer === true);
    presentation.setAgentInputPending(Boolean(options) && presentation.isAgentConversation());
    if (options?.chatInput) syncConversationPrompt(options);
  }

  function syncConversationPrompt(options: TaskInputOptions, taskId = currentId()): void {
    const text = (options.copyText || options.detail || '').trim();
    if (options.syncPrompt === false || !text) return;
    if (taskId !== currentId()) {
      storePrompt(taskId, text);
      return;
    }

    const messages = transcript.conversationMessages();
    const last = messages.at(-1);
    if (!last || !givesWay(last)) {
      const execution = task.currentExecution();
      transcript.appendMessage('assistant', text, [], { execution, status: 'needs_input' });
      return;
    }
    const before = beforePrompt(messages, text);
    const { state, transient, isLiveStreaming, activityTitle: _, actions, ...kept } = last;
    const isPlain = !state && !transient && !isLiveStreaming && !actions?.length;
    if (isPlain && last.text === text && before.length === messages.length - 1) return;
    transcript.setConversationMessages([...before, { ...kept, text, actions: [], suppressCopy: true }]);
  }

  function storePrompt(taskId: string, text: string): void {
    sources.outputFor(taskId).store((stored) => {
      const messages = stored.messages ?? [];
      const last = messages.at(-1);
      const before = last && givesWay(last) ? beforePrompt(messages, text) : messages;
      const updatedAt = new Date().toISOString();
      return { ...stored, messages: [...before, { role: 'assistant', text }], updatedAt };
    });
  }

  function appendAnswer(options: TaskInputOptions, answer: TaskInputAnswer, taskId = currentId()): void {
    const { useComposer, chatInput, choiceButtons, inputType } = options;
    const { recordAnswer = !(useComposer || chatInput || choiceButtons) } = options;
    if (!recordAnswer || inputType === 'password') return;
    const text = transcript.redactSensitiveMessage(answerText(options, answer));
    // It must be there when the user comes back, whatever the asker is busy with until then.
    if (text) sources.outputFor(taskId).append('user', text);
  }

  return Object.freeze({ open, syncPresentation, syncConversationPrompt, appendAnswer });
}

/** Whether a question takes the place of the message before it. What was decided stays with its own. */
const givesWay = ({ role, decision }: { readonly role: string; readonly decision?: unknown }): boolean =>
  role === 'assistant' && !decision;

/** The messages before the last one, without those at their end that already say the question. */
function beforePrompt<Message extends { readonly role: string; readonly text: string }>(
  messages: readonly Message[],
  text: string,
): Message[] {
  const earlier = messages.slice(0, -1);
  const last = earlier.findLastIndex((message) => message.role !== 'assistant' || message.text !== text);
  return earlier.slice(0, last + 1);
}

function answerText(
  options: TaskInputOptions,
  { value, values, choices = [], file }: TaskInputAnswer,
): string {
  if (options.inputType === 'file') return file?.name || 'Continue without a file';
  const fields = options.inputFields?.filter(({ name }) => name) ?? [];
  // A typed answer to one field stands in `value` too, which would tell it twice, and tell a secret.
  const typed =
    fields.length > 0
      ? fields.filter((field) => !isSecretInput(field)).map(({ name }) => values[name])
      : [value];
  const labels = choices.map(
    (chosen) => options.choices?.find((choice) => String(choice.value) === chosen)?.label || chosen,
  );
  return [...typed, ...labels].filter((part) => part?.trim()).join(' · ');
}
