import { FILES_ONLY_MESSAGE, type TextInTasks } from '#shared/tasks/unsent-text.ts';
import type { ChatAttachment, WithAttachments } from '../../contracts/tasks/composer/chat-attachments.ts';
import { feature } from '../feature.ts';
import type { PageParts } from '../page-parts.ts';
import { joined } from './task-drafts.ts';

/** A message that was sent from Home, and is not yet a task. */
interface Launch {
  readonly question: string;
  readonly unsent: WithAttachments<TextInTasks>;
  readonly isPrivate: boolean;
}

/** In place of a task's id. All of Home's pages write the same next task. */
export const HOME = '';
const ACCENT = /^[\p{Sk}~]$/u;

/**
 * What was written on Home and has not become a task. `changed` is called when a message has become one or is back on
 * Home: the field is watched.
 */
export function createHomeDraft(page: PageParts, changed: () => void) {
  const { privacy } = page.stores;
  const starter = window.OrvanRenderer.surfaceState('taskStarter');
  const attachments = feature('chatAttachments');
  const withoutAccent = followAccents(page);
  /** Text that is back on Home and not yet in its field. */
  let left = '';
  const launching: Launch[] = [];
  /** Whether Home's text is private, while something else is on screen. */
  let isHiddenPrivate = false;

  const text = () => starter.get('start-command').value ?? '';

  function redraw(): void {
    page.taskView.resizeHomeComposer();
    page.home.syncHomeComposerIntent();
  }

  /** Puts what is back on Home into its field. */
  function putBack(): void {
    if (!left) return;
    // Whoever has begun to write again goes on at the end.
    const value = joined(left, text());
    left = '';
    starter.patch('start-command', { value });
    redraw();
  }

  function takeLaunch(isMeant: (launch: Launch) => boolean): Launch | undefined {
    const place = launching.findIndex(isMeant);
    return place < 0 ? undefined : launching.splice(place, 1)[0];
  }

  return {
    putBack,
    redraw,
    takeLaunch,
    /** What is to be kept of it. */
    unsent(): readonly WithAttachments<TextInTasks>[] {
      const launched = launching.filter(({ isPrivate }) => !isPrivate).map(({ unsent }) => unsent);
      const written = { taskId: null, text: text(), attachments: attachments.files(HOME) };
      const isPrivate = isHiddenPrivate || privacy.isDraft();
      return [{ taskId: null, text: left }, ...launched, ...(isPrivate ? [] : [written])];
    },
    /** Notes a message that is sent. Gives what to call with the result: without one it is back on Home. */
    launch(sent: string, files: readonly ChatAttachment[]): (result: unknown) => void {
      const launch = {
        question: sent || FILES_ONLY_MESSAGE,
        unsent: { taskId: null, text: sent, attachments: files },
        isPrivate: privacy.isDraft(),
      };
      launching.push(launch);
      return (result) => {
        if (!takeLaunch((one) => one === launch)) return;
        if (!result) {
          left = joined(left, sent);
          attachments.putBack(files, HOME);
        }
        putBack();
        changed();
      };
    },
    /** Adds a text before what is to be put back. */
    addBefore(earlier: string): void {
      left = joined(earlier, left);
    },
    /** Adds a text behind everything that stands on Home. */
    addBehind(later: string | undefined): void {
      left = joined(left, text(), later);
      starter.patch('start-command', { value: '' });
      putBack();
    },
    isEmpty: () => text() === '' && !attachments.hasAttachments(HOME),
    /** Empties the field, and gives what was typed there. */
    takeText(): string {
      const typed = withoutAccent(text());
      starter.patch('start-command', { value: '' });
      return typed;
    },
    /** Home comes on screen: its composer is private again, if it was. */
    show(): void {
      if (isHiddenPrivate) privacy.setDraft(true);
      isHiddenPrivate = false;
    },
    hide(): void {
      // What is on its way out of Home takes the privacy along, unless more has been written there.
      const isLeaving = launching.some(({ isPrivate }) => isPrivate);
      const isWritten = text() !== '' || attachments.hasAttachments();
      isHiddenPrivate = privacy.isDraft() && (isWritten || !isLeaving);
      privacy.setDraft(false);
    },
  };
}

/**
 * Gives what takes an accent off a text that Home's field shows until its letter is pressed. The engine brings the letter
 * to where one goes on typing.
 */
function followAccents({ stores, lifetime }: PageParts): (text: string) => string {
  let accent = '';
  const { startInput } = stores.view;
  if (startInput) {
    lifetime.listen(startInput, 'compositionupdate', ({ data }) => (accent = ACCENT.test(data) ? data : ''));
    lifetime.listen(startInput, 'compositionend', () => (accent = ''));
  }
  return (text) => (accent && text.endsWith(accent) ? text.slice(0, -accent.length) : text);
}
