import { parseJson } from '#shared/parse-json.ts';
import { typedText } from '#shared/tasks/asked-text.ts';
import {
  filesOf,
  isBesidePage,
  isInTask,
  isTodo,
  sentTurnOf,
  type TextInTasks,
  type UnsentText as Unsent,
  unsentTextsFrom,
  withFilesNamed,
  withoutQueue,
  withTakenBack,
} from '#shared/tasks/unsent-text.ts';
import type { TaskTabSnapshot } from '../../contracts/globals/task-tabs.ts';
import type { ChatAttachment, WithAttachments } from '../../contracts/tasks/composer/chat-attachments.ts';
import type { ChangeDraft } from '../../contracts/voice/voice-input.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { createHomeDraft, HOME } from './home-draft.ts';
import { createTaskDrafts, joined } from './task-drafts.ts';
import { createUnsentFiles } from './unsent-files.ts';

/** What the person has written and not sent, or sent only into the queue behind a turn. */
export interface UnsentText {
  /** To be called when the queue of a task has changed; the composers are watched. */
  keep(): void;
  /** To be called with what is saved of a task; gives what to call once it is. */
  sending(entry: TaskTabSnapshot): () => void;
  /** To be called before the composer of a task is emptied. Gives what to call once the message is asked or waits. */
  leavingTask(taskId: string, text: string, files: readonly ChatAttachment[]): () => void;
  /**
   * To be called before Home's composer is emptied for a task that has yet to begin. Gives what to call with the result
   * of its launch: without one the text is back on Home.
   */
  leavingHome(text: string, files: readonly ChatAttachment[]): (result: unknown) => void;
  /** Gives the task that has begun what was typed and attached on Home since its first message was sent. */
  moveFromHome(taskId: string): void;
  /** Whether text, files or follow-ups of this task wait in this window to be sent. */
  isLeftIn(taskId: string): boolean;
  /** Whether the runtime has yet to hear of this task: without it, the task begins again on Home. */
  isUnheardOf(taskId: string): boolean;
  /**
   * The task that a question from Home has begun, whose page died before it could show it; the empty text without one.
   * To be asked when the window has its tabs.
   */
  taskBegun(): Promise<string>;
  /** The text in the composer of the task on screen. It can be changed at any later moment. */
  draftOfTask(): ChangeDraft | undefined;
  /** Puts what the page before left for Home into its composer. Sends nothing. */
  putBackOnHome(): void;
  /**
   * To be called when tasks have come into this window's strip: what was written to them in a window that is gone
   * follows. When all tasks were deleted, it is deleted with them.
   */
  takeLeft(options?: { readonly areTasksDeleted: boolean }): void;
}

/**
 * The drafts: each task and Home keep their own unsent text, files and privacy, while others use the same composer.
 *
 * The text, with what Ask holds beside pages, is also handed to the page that follows in this window: the host loads
 * one anew when this one’s process has died. It travels in the window's name, which the engine holds in memory. The
 * next page gets the name as it was when its load began, before this page hears of its end, so the name follows every
 * change. The host hears of every change, too, and keeps the text for the time after this window.
 */
export function createUnsentText(page: PageParts): UnsentText {
  const { task, taskTabs, workspace, privacy } = page.stores;
  const drafts = createTaskDrafts(page, keep);
  const home = createHomeDraft(page, keep);
  const starter = window.OrvanRenderer.surfaceState('taskStarter');
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  const todoQueue = window.OrvanRenderer.surfaceState('task-queue');
  const attachments = feature('chatAttachments');
  const todos = feature('todos');
  const { askSession } = page;
  /** By the id of the task. */
  const onTheWay = new Map<string, WithAttachments<Unsent>>();
  /** Sent to a task, which first learns whether another window asks it something. */
  const leaving = new Set<WithAttachments<TextInTasks>>();
  /** The task or page whose files and privacy the composers show, or Home. */
  let shown = HOME;
  const files = createUnsentFiles();
  let begunTaskId = '';
  let takingBack: Promise<unknown> = Promise.resolve();
  /** The texts as the host has them. */
  let kept = window.name;

  function keep(): void {
    const todo = { isTodo: true, text: todoQueue.get('todo-input').value ?? '' } as const;
    const written = [
      ...home.unsent(),
      ...onTheWay.values(),
      ...leaving,
      ...ofTasks(),
      ...todos.adding(),
      todo,
    ];
    const waiting = files.referTo([...written, ...askSession.unsentTexts()]);
    const texts = unsentTextsFrom(waiting.texts);
    const all = JSON.stringify(texts);
    // An answer that grows in Ask is no change.
    if (all === kept) return;
    kept = all;
    window.name = JSON.stringify(texts.filter((unsent) => !isBesidePage(unsent) || !unsent.isPrivate));
    void window.orvanBrowser?.keepUnsentTexts?.(texts);
    waiting.handOver();
  }

  function takeBack(texts: readonly Unsent[]): void {
    const isUnsent = (unsent: Unsent) => !sentTurnOf(unsent) && !(isTodo(unsent) && unsent.addedAt);
    if (texts.every((unsent) => filesOf(unsent).length === 0 && isUnsent(unsent))) putBack(texts);
    else takingBack = files.fetchAll(texts, hasArrived).then(putBack).then(home.putBack).catch(reportError);
  }

  /**
   * Whether a question or a to-do has reached the runtime. The application may have ended after that, and before it was
   * known here.
   */
  async function hasArrived(unsent: Unsent): Promise<boolean> {
    if (isTodo(unsent)) return todos.wasAdded(unsent);
    const sent = sentTurnOf(unsent);
    if (!sent) return false;
    const path = `/api/task-history/${encodeURIComponent(sent.taskId)}` as const;
    const saved = await window.OrvanApi.json(path).catch(() => null);
    const isThere = saved?.task.lastTurnId === sent.turnId;
    // Whether it is being answered or was never asked, the task tells.
    if (isThere && !isBesidePage(unsent) && !isInTask(unsent)) begunTaskId = sent.taskId;
    return isThere;
  }

  /** Puts texts back into their places. Each goes before what is there already: that was written later. */
  function putBack(texts: readonly WithAttachments<Unsent>[]): void {
    for (const unsent of texts.toReversed()) {
      if (isBesidePage(unsent)) askSession.putBackText(unsent);
      else if (isTodo(unsent)) putBackTodo(unsent.text);
      else putBackInTasks(unsent);
    }
    const taskIds = texts.flatMap((unsent) => ('taskId' in unsent && unsent.taskId) || []);
    for (const taskId of new Set(taskIds)) leaveLostTask(taskId).catch(reportError);
    keep();
  }

  /**
   * Leaves a task that the runtime never had, because it ended before: its question is back on Home, and the rest
   * follows.
   */
  async function leaveLostTask(taskId: string): Promise<void> {
    const { status } = await window.OrvanApi.request(`/api/task-history/${encodeURIComponent(taskId)}`);
    if (status !== 404 || taskTabs.get(taskId)?.snapshot) return;
    const text = drafts.takeOut(taskId);
    const attached = attachments.files(taskId);
    attachments.forget(taskId);
    attachments.putBack(attached, HOME);
    home.addBehind(text);
    keep();
  }

  function putBackInTasks({ taskId, text, attachments: attached = [] }: WithAttachments<TextInTasks>): void {
    if (taskId) drafts.change(taskId, (later) => joined(text, later));
    else home.addBefore(text);
    attachments.putBack(attached, taskId ?? HOME);
  }

  function putBackTodo(text: string): void {
    const { value } = todoQueue.get('todo-input');
    todoQueue.patch('todo-input', { value: [text, value].filter(Boolean).join(', ') });
  }

  /**
   * Notes a question as sent. It counts as unsent until the runtime has it. A task that it doesn't know
   * either begins again on Home.
   */
  function sending({ id = '', lastTurnId, messages = [], result }: TaskTabSnapshot): () => void {
    if (result?.status === 'working') {
      const questions = messages.filter(({ role }) => role === 'user');
      const taskId = questions.length > 1 ? id : null;
      const { text, names } = typedText(questions.at(-1)?.text ?? '');
      const unsent = withFilesNamed(text, names);
      const isAsked = (question: string) => page.turns.redactSensitiveMessage(question) === text;
      const launch = taskId ? undefined : home.takeLaunch(({ question }) => isAsked(question));
      const beside = askSession.besideItsPage({ id, lastTurnId }, unsent);
      const asked = launch?.unsent ?? beside ?? { taskId, text: unsent };
      onTheWay.set(id, { ...asked, ...(lastTurnId && { sentAs: { taskId: id, turnId: lastTurnId } }) });
      keep();
    }
    return () => {
      const isNew = isUnheardOf(id);
      if (!onTheWay.delete(id)) return;
      keep();
      // From now on its tab is kept, too.
      if (isNew) page.browser.renderOpenBrowserPages();
    };
  }

  function isUnheardOf(taskId: string): boolean {
    const question = onTheWay.get(taskId);
    return question !== undefined && !isInTask(question);
  }

  function leavingTask(taskId: string, text: string, attached: readonly ChatAttachment[]): () => void {
    const unsent = { taskId, text, attachments: attached };
    if (!privacy.isCurrent() && !drafts.isPrivateTask(taskId)) leaving.add(unsent);
    return () => {
      leaving.delete(unsent);
      // By then it counts as a question that is on its way, or that waits.
      setTimeout(keep);
    };
  }

  function moveFromHome(taskId: string): void {
    if (home.isEmpty()) return;
    const typed = home.takeText();
    // The task comes on screen only after this.
    shown = taskId;
    attachments.showConversation(taskId);
    attachments.handOver(HOME, taskId);
    drafts.change(taskId, (before) => joined(before, typed));
    home.redraw();
  }

  /** What waits in tasks, in their composers and behind their turns. */
  function ofTasks(): WithAttachments<TextInTasks>[] {
    const all = drafts.all();
    const taskIds = new Set([...taskTabs.pages().map(({ taskId }) => taskId), ...all.keys()]);
    return [...taskIds]
      .filter((taskId) => !drafts.isPrivateTask(taskId) && !all.get(taskId)?.isPrivate)
      .flatMap((taskId) => {
        const queued = page.followUps.waiting(taskId).map(({ message, options }) => ({
          taskId,
          // Tried again, it has files that only the task still has.
          text: withFilesNamed(withTakenBack([message], ''), typedText(options.displayMessage ?? '').names),
          attachments: options.attachments,
        }));
        const draft = { taskId, text: all.get(taskId)?.text ?? '', attachments: attachments.files(taskId) };
        return [...queued, draft];
      });
  }

  function isLeftIn(taskId: string): boolean {
    const isWritten = drafts.textOf(taskId).trim() !== '' || attachments.hasAttachments(taskId);
    return isWritten || page.followUps.waiting(taskId).length > 0;
  }

  /** Shows the files and the privacy of the message that can be written now. */
  function showDraft(): void {
    const next = draftOnScreen();
    if (next === shown) return;
    if (shown === HOME) home.hide();
    shown = next;
    attachments.showConversation(next);
    if (next === HOME) home.show();
  }

  function draftOnScreen(): string {
    const { selectedTabDocumentKind: kind, selectedTabId } = workspace.snapshot();
    if (page.browser.selectedTaskOwnsSurface()) return task.snapshot().currentTaskId ?? HOME;
    return kind === 'web' || kind === 'internal' ? selectedTabId : HOME;
  }

  for (const end of [
    starter.subscribe('start-command', keep),
    composer.subscribe('command', keep),
    todoQueue.subscribe('todo-input', keep),
    todos.subscribe(keep),
    task.subscribe(() => drafts.changeTask() && showDraft()),
    workspace.subscribe(showDraft),
    askSession.threads.subscribe(keep),
    attachments.subscribe(keep),
  ]) {
    page.lifetime.add(end);
  }
  // What was meant for a task goes with it.
  feature('auditLog').onCleared(() => {
    feature('taskHistoryMenu').forgetUnsavedTasks();
    drafts.forgetClosedTasks();
    keep();
  });
  takeBack(unsentTextsFrom(parseJson(window.name)).map(withoutQueue));
  function takeLeft({ areTasksDeleted = false } = {}): void {
    window.orvanBrowser
      ?.takeUnsentTexts?.()
      .then(({ texts }) => {
        takeBack(unsentTextsFrom(texts).filter((unsent) => !areTasksDeleted || !isInTask(unsent)));
        home.putBack();
      })
      .catch(reportError);
  }
  takeLeft();
  for (const stopListening of [
    window.orvanBrowser?.onUnsentTextsLeft?.(() => takeLeft()),
    window.orvanBrowser?.onUnsentTextsMoved?.(askSession.leaveText),
  ])
    page.lifetime.add(() => stopListening?.());
  return Object.freeze({
    keep,
    sending,
    leavingTask,
    leavingHome: home.launch,
    moveFromHome,
    isLeftIn,
    isUnheardOf,
    taskBegun: () => takingBack.then(() => begunTaskId),
    draftOfTask: drafts.onScreen,
    putBackOnHome: home.putBack,
    takeLeft,
  });
}
