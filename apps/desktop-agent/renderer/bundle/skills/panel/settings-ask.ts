import type { SettingsAskFeature, SettingsAskPage } from '../../../contracts/skills/settings-ask.ts';
import { filledFields, unsentForms } from '../../core/unsent-fields.ts';

const NO_ATTACHMENTS =
  'Attachments aren’t available for settings changes. Remove the attachment to continue.';

interface Session {
  readonly taskId: string;
  readonly onClose: () => void;
  readonly endings: readonly (() => void)[];
}

export function createSettingsAsk(): SettingsAskFeature {
  /** What was typed about the settings of each task. The user's other draft stays where it is. */
  const drafts = new Map<string, string>();
  let page: SettingsAskPage | undefined;
  let session: Session | undefined;

  const draftOf = (taskId: string) => drafts.get(taskId) ?? '';
  const formOf = (taskId: string) => `settings ${taskId}`;

  /** What was typed before the application ended. */
  async function readDraft(taskId: string): Promise<void> {
    const { message } = await unsentForms.read(formOf(taskId));
    if (!message || drafts.has(taskId)) return;
    drafts.set(taskId, message);
    feature.refresh();
  }

  function activeSession(): Session | undefined {
    const isHere = page?.getTaskId() === session?.taskId && !page?.app?.classList.contains('is-browsing');
    return isHere ? session : undefined;
  }

  function end(ended: Session, callsBack: boolean): boolean {
    if (session !== ended) return false;
    session = undefined;
    for (const stop of ended.endings) stop();
    page?.restore();
    if (callsBack) ended.onClose();
    return true;
  }

  const feature: SettingsAskFeature = {
    init(given) {
      page = given;
    },
    open(onClose) {
      const taskId = page?.getTaskId();
      if (!page || !taskId) return () => {};
      if (session) end(session, true);

      let isDue = false;
      function follow(): void {
        if (session !== opened) return;
        if (page?.getTaskId() !== taskId) return void end(opened, true);
        if (isDue) return;
        isDue = true;
        queueMicrotask(() => {
          isDue = false;
          if (session === opened) feature.refresh();
        });
      }
      const opened: Session = {
        taskId,
        onClose,
        endings: [page.subscribeTask(follow), page.subscribeMessages(follow)],
      };
      session = opened;
      if (!drafts.has(taskId)) void readDraft(taskId);
      queueMicrotask(() => {
        if (session !== opened) return;
        feature.refresh();
        // Whoever comes back to a field of the settings goes on there.
        if (!document.activeElement?.matches('#agent-preferences :is(input, textarea)'))
          page?.input?.focus({ preventScroll: true });
      });
      return () => void end(opened, false);
    },
    close: () => session !== undefined && end(session, true),
    isActive: () => activeSession() !== undefined,
    refresh() {
      const active = activeSession();
      if (active) page?.draw(draftOf(active.taskId));
    },
    updateDraft() {
      const active = activeSession();
      if (!active) return;
      const message = page?.input?.value ?? '';
      drafts.set(active.taskId, message);
      unsentForms.keep(formOf(active.taskId), filledFields({ message }));
      feature.refresh();
    },
    async submit({ isPressed = false } = {}) {
      const active = activeSession();
      if (!page || !active) return false;
      const { attachments, voiceInput, input } = page;
      if (page.isWorking()) {
        // Enter sends: what was typed meanwhile waits in the field. The button says that it stops.
        if (isPressed) page.stop();
        return true;
      }
      if (voiceInput.isBusyFor(input)) return true;
      if (attachments.hasAttachments()) {
        attachments.setError(NO_ATTACHMENTS);
        return true;
      }
      const text = input?.value.trim();
      if (!text) return true;
      voiceInput.stop({ discard: true });
      drafts.set(active.taskId, '');
      unsentForms.keep(formOf(active.taskId), {});
      feature.refresh();
      await feature.runCommand(text);
      return true;
    },
    async runCommand(text, options) {
      const active = activeSession();
      if (!page || !active) return false;
      const result = await page.runTurn(text, options);
      if (session === active) feature.refresh();
      return result;
    },
  };
  return feature;
}
