import { feature } from '../../feature.ts';
import type { PageParts } from '../../page-parts.ts';
import { expectTurns } from './expect-turns.ts';
import { createFollowUpSubmission, observeFollowupComposerLayout } from './follow-up-submission.ts';
import { writeOnPress } from './press-composer.ts';
import { whenWidthChanges } from './when-width-changes.ts';

/** Joins the composers of Home and of the task with what they do. */
export function wireComposers(page: PageParts): void {
  const { view, privacy } = page.stores;
  const attachments = feature('chatAttachments');
  const addMenu = feature('composerAddMenu');
  const composer = window.OrvanRenderer.surfaceState('taskComposer');
  const followUpField = document.querySelector<HTMLTextAreaElement>('#command');

  const focusHomeComposer = () => view.startInput?.focus({ preventScroll: true });

  function onHomeText(): void {
    page.taskView.resizeHomeComposer();
    page.home.syncHomeComposerIntent();
  }

  function onFollowUpText(): void {
    page.taskView.resizeFollowupComposer();
    page.turns.syncWorkspaceGenerationControl();
  }

  /** Offers "Actions" in the menu where there are some. */
  async function offerActions(field: HTMLElement | null): Promise<void> {
    const hasActions = await page.composer.hasComposerActions(field);
    addMenu.configure({ onActions: hasActions ? page.composer.openComposerActions : undefined });
    showAddButton();
  }

  page.composer.setupComposerAutocomplete(view.startInput, onHomeText);
  page.composer.setupComposerAutocomplete(followUpField, onFollowUpText);
  for (const field of [view.startInput, followUpField]) {
    expectTurns(field, page.lifetime);
    writeOnPress(field, page.lifetime);
  }
  feature('taskStarter').configure({
    onInput: onHomeText,
    onKeyDown: (event) => page.composer.handleComposerAutocompleteKeydown(event),
    onSubmit: () => void page.home.submitHome(),
    onAdd: (button) => addMenu.toggle(button, view.startInput),
    // The mark has ended the privacy itself, and was the last to have the keyboard.
    onPrivateToggle: focusHomeComposer,
    onResize: () => page.taskView.resizeHomeComposer(),
  });
  const showAddButton = () =>
    composer.patch('chat-attachment-add', { hidden: !addMenu.hasItems(followUpField) });
  attachments.configure({
    onChange() {
      if (attachments.hasAttachments()) page.composer.closeComposerAutocomplete();
      page.home.syncHomeComposerIntent();
      page.turns.syncWorkspaceGenerationControl();
      showAddButton();
    },
  });
  addMenu.configure({
    onBeforeOpen(field) {
      page.composer.closeComposerAutocomplete();
      void offerActions(field);
    },
    // The Agent Builder reads no files.
    ...(page.document.kind !== 'agent-builder' && { onAttach: (field) => attachments.openPicker(field) }),
    onPrivate(field) {
      if (field !== view.startInput) return;
      privacy.setDraft(!privacy.isDraft());
      focusHomeComposer();
    },
  });
  showAddButton();
  page.lifetime.add(
    composer.on('followup-stop', 'click', () => {
      page.turns.stopWorkspaceGeneration();
      followUpField?.focus();
    }),
  );
  followUpField?.addEventListener('focus', () => void offerActions(followUpField));
  page.lifetime.add(() => addMenu.dispose());

  const submitFollowUp = createFollowUpSubmission(page);
  for (const end of [
    composer.on('command-form', 'submit', (event) => void submitFollowUp(event)),
    composer.on('command', 'input', onFollowUpText),
    composer.on('command', 'keydown', (event) => sendOnEnter(event, page)),
    composer.on('chat-attachment-add', 'click', (event) => {
      if (event.currentTarget instanceof HTMLElement) addMenu.toggle(event.currentTarget, followUpField);
    }),
  ]) {
    page.lifetime.add(end);
  }
  observeFollowupComposerLayout(view.app, page.lifetime);
  whenWidthChanges(view.startInput, page.lifetime, () => page.taskView.resizeHomeComposer());
  whenWidthChanges(followUpField, page.lifetime, () => page.taskView.resizeFollowupComposer());
}

function sendOnEnter(event: KeyboardEvent, page: PageParts): void {
  if (page.composer.handleComposerAutocompleteKeydown(event)) return;
  if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
  event.preventDefault();
  const form = document.querySelector<HTMLFormElement>('#command-form');
  form?.requestSubmit();
}
