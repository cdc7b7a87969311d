import { parseJson } from '#shared/parse-json.ts';
import {
  isBesidePage,
  type TextInTasks,
  type UnsentText as Unsent,
  unsentTextsFrom,
} from '#shared/tasks/unsent-text.ts';
import type { TaskTabSnapshot } from '../../contracts/globals/task-tabs.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';

/** What the person has written and not sent, or sent only into the queue behind a turn. */
export interface UnsentText {
  /** To be called when the queue of a task has changed; the composers are watched. */
  keep(): void;
  /** To be called with what is saved of a task; gives what to call once it is. */
  sending(entry: TaskTabSnapshot): () => void;
  /**
   * To be called before Home's composer is emptied for a task that has yet to begin. Gives what to call with the result
   * of its launch: without one the text is back on Home.
   */
  leavingHome(text: string): (result: unknown) => void;
  /** Whether text, files or follow-ups of this task wait in this window to be sent. */
  isLeftIn(taskId: string): boolean;
  /** Puts what the page before left for Home into its composer. Sends nothing. */
  putBackOnHome(): void;
}

interface Draft {
  readonly text: string;
  readonly isPrivate: boolean;
}

/** All of Home's pages write the same next task. */
const HOME = '';

/**
 * The drafts: each task and Home keep their own unsent text, files and privacy, while others use the same composer.
 *
 * The text, with what Ask holds beside pages, is also handed to the page that follows in this window: the host loads it
 * anew when the runtime has died. It travels in the window's name, which the engine holds in memory. The next page gets
 * the name as it was when its load began, before this page hears of its end, so the name follows every change. The host
 * hears of every change, too, and keeps the text for the time after this window.
 */
export function createUnsentText(page: PageParts): UnsentText {
  const { task, tabs, workspace, privacy } = page.stores;
  const starter = window.OrvanRenderer.surfaceState('taskStarter');
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  const attachments = feature('chatAttachments');
  const { askSession } = page;
  let leftOnHome = '';
  /** Of the tasks that are not in the composer. */
  const drafts = new Map<string, Draft>();
  /** By the id of the task. */
  const onTheWay = new Map<string, Unsent>();
  /** Sent from Home, and not yet a task. */
  const launching: TextInTasks[] = [];
  let writtenTaskId = task.snapshot().currentTaskId;
  let shown = HOME;
  /** While something else is on screen. */
  let isHomePrivate = false;

  const homeText = () => starter.get('start-command').value ?? '';
  const isPrivateTask = (taskId: string) => tabs.get(taskId)?.incognito === true;

  function keep(): void {
    const home = { taskId: null, text: isHomePrivate || privacy.isDraft() ? '' : homeText() };
    const left = { taskId: null, text: leftOnHome };
    const all = [left, ...launching, home, ...onTheWay.values(), ...ofTasks()];
    const texts = unsentTextsFrom([...all, ...askSession.unsentTexts()]);
    const name = JSON.stringify(texts);
    // An answer that grows in Ask is no change.
    if (name === window.name) return;
    window.name = name;
    void window.orvanBrowser?.keepUnsentTexts?.(texts);
  }

  /** Each goes before what its place has already: that was written later. */
  function putBack(texts: readonly Unsent[]): void {
    for (const unsent of texts.toReversed()) {
      if (isBesidePage(unsent)) askSession.putBackText(unsent);
      else if (unsent.taskId) putBackInTask(unsent.taskId, unsent.text);
      else leftOnHome = joined(unsent.text, leftOnHome);
    }
    keep();
  }

  function putBackInTask(taskId: string, text: string): void {
    if (taskId !== writtenTaskId) {
      drafts.set(taskId, { isPrivate: false, text: joined(text, drafts.get(taskId)?.text) });
      return;
    }
    composer.patch('command', { value: joined(text, composer.get('command').value) });
    page.taskView.resizeFollowupComposer();
  }

  /** A question counts as unsent until the runtime has it. A task that it doesn't know either begins again on Home. */
  function sending({ id = '', lastTurnId, messages = [], result }: TaskTabSnapshot): () => void {
    if (result?.status === 'working') {
      const questions = messages.filter(({ role }) => role === 'user');
      const taskId = questions.length > 1 ? id : null;
      const text = questions.at(-1)?.text ?? '';
      if (!taskId) forgetLaunch((unsent) => page.turns.redactSensitiveMessage(unsent.text) === text);
      onTheWay.set(id, askSession.besideItsPage({ id, lastTurnId }, text) ?? { taskId, text });
      keep();
    }
    return () => {
      if (onTheWay.delete(id)) keep();
    };
  }

  function leavingHome(text: string): (result: unknown) => void {
    const launched = { taskId: null, text };
    launching.push(launched);
    return (result) => {
      if (!forgetLaunch((unsent) => unsent === launched)) return;
      if (!result) leftOnHome = joined(leftOnHome, text);
      putBackOnHome();
      keep();
    };
  }

  function forgetLaunch(isMeant: (unsent: TextInTasks) => boolean): boolean {
    const place = launching.findIndex(isMeant);
    if (place >= 0) launching.splice(place, 1);
    return place >= 0;
  }

  function ofTasks(): TextInTasks[] {
    const written = { text: composer.get('command').value ?? '', isPrivate: privacy.isCurrent() };
    const all = new Map(writtenTaskId ? [...drafts, [writtenTaskId, written]] : drafts);
    const taskIds = new Set([...tabs.pages().map(({ taskId }) => taskId), ...all.keys()]);
    return [...taskIds]
      .filter((taskId) => !isPrivateTask(taskId) && !all.get(taskId)?.isPrivate)
      .flatMap((taskId) =>
        [...page.followUps.waiting(taskId), all.get(taskId)?.text ?? ''].map((text) => ({ taskId, text })),
      );
  }

  function isLeftIn(taskId: string): boolean {
    const text = taskId === writtenTaskId ? composer.get('command').value : drafts.get(taskId)?.text;
    return (
      Boolean(text?.trim()) || attachments.hasAttachments(taskId) || page.followUps.waiting(taskId).length > 0
    );
  }

  /** The composer of the tasks goes on with what belongs to the one that has come on screen. */
  function changeTask(): void {
    const { currentTaskId } = task.snapshot();
    if (currentTaskId === writtenTaskId) return;
    const text = composer.get('command').value ?? '';
    // The privacy of the next task is set after its id.
    const isPrivate = privacy.isCurrent() || (writtenTaskId !== null && isPrivateTask(writtenTaskId));
    if (writtenTaskId && text) drafts.set(writtenTaskId, { text, isPrivate });
    // Whoever writes while a task starts writes to that task.
    const typed = writtenTaskId ? '' : text;
    const kept = currentTaskId ? drafts.get(currentTaskId)?.text : '';
    if (currentTaskId) drafts.delete(currentTaskId);
    writtenTaskId = currentTaskId;
    composer.patch('command', { value: joined(kept, typed) });
    page.taskView.resizeFollowupComposer();
    showDraft();
  }

  /** Files and privacy are those of the message that can be written now. */
  function showDraft(): void {
    const next = draftOnScreen();
    if (next === shown) return;
    if (shown === HOME) {
      isHomePrivate = privacy.isDraft() && (homeText() !== '' || attachments.hasAttachments());
      privacy.setDraft(false);
    }
    shown = next;
    attachments.showConversation(next);
    if (next !== HOME) return;
    if (isHomePrivate) privacy.setDraft(true);
    isHomePrivate = false;
  }

  function draftOnScreen(): string {
    const { selectedTabDocumentKind: kind, selectedTabId } = workspace.snapshot();
    if (page.browser.selectedTaskOwnsSurface()) return task.snapshot().currentTaskId ?? HOME;
    return kind === 'web' || kind === 'internal' ? selectedTabId : HOME;
  }

  function putBackOnHome(): void {
    if (!leftOnHome) return;
    // Whoever has begun to write again goes on at the end.
    const value = joined(leftOnHome, homeText());
    leftOnHome = '';
    starter.patch('start-command', { value });
    page.taskView.resizeHomeComposer();
    page.home.syncHomeComposerIntent();
  }

  for (const end of [
    starter.subscribe('start-command', keep),
    composer.subscribe('command', keep),
    task.subscribe(changeTask),
    workspace.subscribe(showDraft),
    askSession.threads.subscribe(keep),
  ]) {
    page.lifetime.add(end);
  }
  // What was meant for a task goes with it.
  feature('auditLog').onCleared(() => {
    for (const taskId of drafts.keys()) if (!tabs.get(taskId)) drafts.delete(taskId);
    keep();
  });
  putBack(unsentTextsFrom(parseJson(window.name)));
  window.orvanBrowser
    ?.takeUnsentTexts?.()
    .then(({ texts }) => {
      putBack(unsentTextsFrom(texts));
      putBackOnHome();
    })
    .catch(reportError);
  return Object.freeze({ keep, sending, leavingHome, isLeftIn, putBackOnHome });
}

const joined = (...texts: readonly unknown[]) => texts.filter(Boolean).join('\n\n');
