import { isFilledText, isRecord, listOf } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';
import type { PageParts } from '../page-parts.ts';

/** What the person has written and not sent, or sent only into the queue behind a turn. */
export interface UnsentText {
  /** To be called when the queue of a task has changed; the composers are watched. */
  keep(): void;
  /** Puts what the page before left for the task, or without one for Home, into its composer. Sends nothing. */
  putBack(taskId: string | null): void;
}

interface Piece {
  /** None for Home. */
  readonly taskId: string | null;
  readonly text: string;
}

/**
 * Hands unsent text to the page that follows in this window: the host loads it anew when the runtime has died.
 *
 * The text travels in the window's name, which the engine holds in memory. Page storage would do as well but is written
 * to the disk, and people type secrets. The next page gets the name as it was when its load began, before this page
 * hears of its end, so the name follows every change.
 */
export function createUnsentText(page: PageParts): UnsentText {
  const { task, tabs, privacy } = page.stores;
  const starter = window.OrvanRenderer.surfaceState('taskStarter');
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  /** Stays in the name until its task is on screen, however many pages that takes. */
  let left = listOf(parseJson(window.name)).filter(isPiece);

  function keep(): void {
    const home = { taskId: null, text: privacy.isDraft() ? '' : starter.get('start-command').value };
    window.name = JSON.stringify([...left, home, ...ofTasks()].filter(isPiece));
  }

  function ofTasks() {
    const { currentTaskId } = task.snapshot();
    return tabs
      .pages()
      .filter(({ incognito }) => !incognito)
      .flatMap(({ taskId }) => {
        const draft = taskId === currentTaskId ? composer.get('command').value : '';
        return [...page.followUps.waiting(taskId), draft].map((text) => ({ taskId, text }));
      });
  }

  function putBack(taskId: string | null): void {
    const texts = left.filter((piece) => piece.taskId === taskId).map(({ text }) => text);
    if (texts.length === 0) return;
    left = left.filter((piece) => piece.taskId !== taskId);
    // Whoever has begun to write again goes on at the end.
    const withTyped = (typed = '') => ({ value: [...texts, typed].filter(Boolean).join('\n\n') });
    if (taskId) {
      composer.patch('command', withTyped(composer.get('command').value));
      page.taskView.resizeFollowupComposer();
      page.turns.syncWorkspaceGenerationControl();
    } else {
      starter.patch('start-command', withTyped(starter.get('start-command').value));
      page.taskView.resizeHomeComposer();
      page.home.syncHomeComposerIntent();
    }
  }

  page.lifetime.add(starter.subscribe('start-command', keep));
  page.lifetime.add(composer.subscribe('command', keep));
  return Object.freeze({ keep, putBack });
}

function isPiece(value: unknown): value is Piece {
  return isRecord(value) && isFilledText(value.text) && (value.taskId === null || isFilledText(value.taskId));
}
