import { render } from 'preact';
import { listOf, membersOf, textOf } from '#shared/checks.ts';
import type { DialogDraft, DialogField } from '../../../../contracts/core/orvan-dialog.ts';
import type {
  PendingTaskInput,
  TaskInputAnswer,
  TaskInputFeature,
  TaskInputOptions,
} from '../../../../contracts/tasks/answers/task-input.ts';
import { messagePlaceholder } from '../../../../page/turns/message-placeholder.ts';
import { flushSync } from '../../../core/flush-sync.ts';
import { surfaceState } from '../../../core/surface-state.ts';
import { saveTypedLater, type TypedSave } from '../../../core/typed-saves.ts';
import { DialogCard } from '../../../dialog/dialog-card.tsx';

const DEFAULT_SLOT = '__default__';
const DRAFT_DELAY_MS = 150;
const ANSWER_ABOVE = 'Answer above to go on…';
export const DISMISSED: TaskInputAnswer = Object.freeze({ confirmed: false, value: '', values: {} });

/** Holds the question of each task, and draws that of the task on screen into `host`. */
export function createTaskInputFeature(host: HTMLElement | null): TaskInputFeature {
  /** The questions of tasks without a tab. */
  const held = new Map<string, PendingTaskInput>();
  const listeners = new Set<(taskId: string) => void>();
  const drafts = createDraftWriter();
  let sessionOf: Parameters<TaskInputFeature['bindTaskSessions']>[0] = () => null;
  let shown: string | null = DEFAULT_SLOT;
  let drawn: PendingTaskInput | undefined;
  let invitation = '';

  const slotOf = (taskId?: string) => taskId || shown || DEFAULT_SLOT;
  const requestOf = (taskId: string) => sessionOf(taskId)?.pendingInput ?? held.get(taskId);

  function hold(taskId: string, request: PendingTaskInput | null): void {
    const session = sessionOf(taskId);
    held.delete(taskId);
    if (session) session.pendingInput = request;
    else if (request) held.set(taskId, request);
    if (taskId === shown) draw();
    for (const listener of [...listeners]) listener(taskId);
  }

  function draw(): void {
    if (!host) return;
    render(null, host);
    const taskId = shown;
    const request = taskId ? requestOf(taskId) : undefined;
    drawn = request ?? undefined;
    inviteTyping(!request || takesText(request.options));
    if (!taskId || !request || request.options.useComposer) return;
    const answer = (given: TaskInputAnswer) => {
      if (request.remoteSubmit) void request.remoteSubmit(given);
      else finish(taskId, request, given);
    };
    const keepDraft = (draft: DialogDraft) => {
      if (requestOf(taskId) !== request) return;
      request.options = withDraft(request.options, draft);
      drafts.schedule(taskId);
    };
    const handlers = { onConfirm: answer, onCancel: () => answer(DISMISSED), onDraftChange: keepDraft };
    flushSync(() => render(<DialogCard {...request.options} {...handlers} inline />, host));
    host.scrollIntoView?.({ block: 'nearest' });
  }

  /**
   * Has the message box invite to type, or not: it must not ask for what it would refuse. Afterwards it says again what
   * it said before.
   */
  function inviteTyping(isTaken: boolean): void {
    const composer = surfaceState('taskComposer');
    const { placeholder = messagePlaceholder() } = composer.get('command');
    if (isTaken !== (placeholder === ANSWER_ABOVE)) return;
    if (!isTaken) invitation = placeholder;
    composer.patch('command', { placeholder: isTaken ? invitation : ANSWER_ABOVE });
  }

  function finish(taskId: string, request: PendingTaskInput, answer: TaskInputAnswer): void {
    if (requestOf(taskId) !== request) return;
    drafts.drop(taskId);
    hold(taskId, null);
    // Whoever was told what to use must not go on asking for it.
    if (answer.confirmed && taskId === shown)
      surfaceState('taskComposer').patch('command', { placeholder: messagePlaceholder() });
    request.resolve(request.isCurrent() ? answer : DISMISSED);
  }

  function settle(taskId: string, answer: TaskInputAnswer): boolean {
    const request = requestOf(taskId);
    if (request) finish(taskId, request, answer);
    return Boolean(request);
  }

  function open(taskId: string, asked: Pick<PendingTaskInput, 'options' | 'isCurrent' | 'remoteSubmit'>) {
    settle(taskId, DISMISSED);
    if (!asked.isCurrent()) return Promise.resolve(DISMISSED);
    const { promise, resolve } = Promise.withResolvers<TaskInputAnswer>();
    hold(taskId, { ...asked, resolve, messageQueue: Promise.resolve() });
    return promise;
  }

  function takeMessage(taskId: string, request: PendingTaskInput, text: string, messageId?: string): void {
    if (!request.isCurrent()) {
      finish(taskId, request, DISMISSED);
      return;
    }
    const { onMessage } = request.options;
    if (onMessage) {
      const isWanted = () => text !== '' && requestOf(taskId) === request && request.isCurrent();
      request.messageQueue = request.messageQueue
        .then(() => isWanted() && onMessage(text, messageId))
        .catch(() => undefined);
      return;
    }
    const answer = typedAnswer(request.options, text);
    if (!answer) return;
    request.remoteSubmit?.(answer);
    finish(taskId, request, answer);
  }

  function show(taskId: string | null): void {
    if (shown) drafts.flush(shown);
    const isSame = taskId !== null && taskId === shown && drawn !== undefined && requestOf(taskId) === drawn;
    shown = taskId;
    // A task is often shown again, and somebody may be writing in its card.
    if (!isSame) draw();
  }

  return Object.freeze({
    ask: (taskId, options, isCurrent = () => true) => open(taskId || DEFAULT_SLOT, { options, isCurrent }),
    restore(taskId, saved, remoteSubmit) {
      const pauses = saved.variant === 'connection' && !saved.dismissal;
      const options: TaskInputOptions = pauses
        ? { ...saved, cancelLabel: 'Not now', dismissal: 'pause' }
        : saved;
      void open(taskId, { options, isCurrent: () => true, remoteSubmit });
    },
    describe(taskId) {
      const request = requestOf(slotOf(taskId));
      return request ? { type: 'task-input', options: withoutSecrets(request.options) } : null;
    },
    close: (taskId) => void settle(slotOf(taskId), DISMISSED),
    submitResult: (result, taskId) => settle(slotOf(taskId), readAnswer(result)),
    canAnswer(taskId, text) {
      const request = requestOf(taskId);
      if (!request?.isCurrent()) return null;
      return takesText(request.options, text.trim());
    },
    submitText(text, taskId, messageId) {
      const slot = slotOf(taskId);
      const request = requestOf(slot);
      if (request) takeMessage(slot, request, text.trim(), messageId);
      return Boolean(request);
    },
    activate: (taskId) => show(taskId || DEFAULT_SLOT),
    deactivate(taskId) {
      if (slotOf(taskId) === shown) show(null);
    },
    bindTaskSessions(lookup) {
      sessionOf = lookup;
    },
    bindDraftPersistence: drafts.bind,
    subscribe(listener) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  } satisfies TaskInputFeature);
}

/** Whether a field's value must stay out of everything that is kept. */
export function isSecretInput({ type, sensitive }: Pick<DialogField, 'type' | 'sensitive'>): boolean {
  return type === 'password' || type === 'file' || sensitive === true;
}

/** Writes a task's draft a moment after the last key, one write after the other. */
function createDraftWriter() {
  const waiting = new Map<string, TypedSave>();
  let write: ((taskId: string) => Promise<unknown>) | undefined;
  let last: Promise<unknown> = Promise.resolve();

  function drop(taskId: string): void {
    waiting.get(taskId)?.cancel();
    waiting.delete(taskId);
  }

  function save(taskId: string): Promise<unknown> {
    waiting.delete(taskId);
    last = last.then(() => write?.(taskId)).catch(() => undefined);
    return last;
  }

  return {
    drop,
    flush: (taskId: string) => waiting.get(taskId)?.now(),
    schedule(taskId: string) {
      drop(taskId);
      waiting.set(
        taskId,
        saveTypedLater(() => save(taskId), DRAFT_DELAY_MS),
      );
    },
    bind(given: typeof write) {
      write = given;
    },
  };
}

function withDraft(options: TaskInputOptions, { values, ...draft }: DialogDraft): TaskInputOptions {
  const inputFields = options.inputFields?.map((field) => ({
    ...field,
    value: values[field.name] ?? field.value,
  }));
  return { ...options, ...draft, inputFields, isBegun: true };
}

function withoutSecrets(options: TaskInputOptions): TaskInputOptions {
  const kept = {
    ...options,
    ...(isSecretInput({ type: options.inputType }) && { inputValue: '' }),
    inputFields: options.inputFields?.map((field) =>
      isSecretInput(field) ? { ...field, value: '' } : field,
    ),
  };
  return JSON.parse(JSON.stringify(kept)) as TaskInputOptions;
}

function takesText(options: TaskInputOptions, text = 'anything'): boolean {
  return Boolean(options.onMessage) || typedAnswer(options, text) !== null;
}

/** A typed line as the task's answer. Null when one cannot answer the question. */
function typedAnswer(options: TaskInputOptions, value: string): TaskInputAnswer | null {
  const [field, ...more] = options.inputFields?.filter(({ name }) => name) ?? [];
  const needsCard = options.choices?.length || options.inputType === 'file' || more.length > 0;
  if (needsCard || !(field || options.inputLabel)) return null;
  if (!value && (field ? field.required : options.inputRequired)) return null;
  return { confirmed: true, value, values: field ? { [field.name]: value } : {}, choices: [] };
}

/** An answer as it came from another window. */
function readAnswer(result: unknown): TaskInputAnswer {
  const { confirmed, value, values, choices, optionChecked, color, file } = membersOf(result);
  if (confirmed !== true) return DISMISSED;
  return {
    confirmed,
    value: textOf(value),
    values: Object.fromEntries(Object.entries(membersOf(values)).map(([name, text]) => [name, textOf(text)])),
    choices: listOf(choices).map(textOf),
    ...(typeof optionChecked === 'boolean' && { optionChecked }),
    ...(typeof color === 'string' && { color }),
    ...(file instanceof File && { file }),
  };
}
