import { messagePlaceholder } from '../../../page/turns/message-placeholder.ts';
import { brandText } from '../../core/brand-text.ts';
import {
  AddToPromptButton,
  ComposerButtons,
  VoiceModeButton,
} from '../../core/controls/composer-buttons.tsx';
import { DictationButton } from '../../core/controls/dictation-button.tsx';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { ChatAttachmentChips } from './attachment-chips.tsx';
import './composer.css';
import './task-composer.css';

/** Where a task goes on: its next message. */
export function TaskComposer() {
  return (
    <SurfaceElement surface="taskComposer" as="form" id="command-form" className="composer">
      <SurfaceElement
        surface="taskComposer"
        id="followup-queue"
        className="followup-queue"
        aria-label="Queued follow-ups"
        hidden
      />
      <SurfaceButton
        surface="taskComposer"
        id="followup-take-back"
        className="followup-take-back"
        label="Edit queued follow-ups"
        hidden
      >
        Edit
      </SurfaceButton>
      <ChatAttachmentChips id="chat-attachments" />
      <div className="composer-text">
        <SurfaceElement surface="taskComposer" as="span" id="followup-label" className="visually-hidden">
          Continue typing
        </SurfaceElement>
        <SurfaceElement
          surface="taskComposer"
          as="textarea"
          id="command"
          name="command"
          rows={1}
          autocomplete="off"
          spellcheck={true}
          placeholder={messagePlaceholder()}
          aria-label={brandText('Message {{BRAND_NAME}}')}
          aria-autocomplete="list"
          aria-haspopup="listbox"
          aria-controls="composer-autocomplete"
        />
      </div>
      <AddToPromptButton surface="taskComposer" id="chat-attachment-add" />
      <DictationButton surface="taskComposer" id="followup-voice" />
      <VoiceModeButton surface="taskComposer" id="followup-voice-mode" />
      <ComposerButtons
        surface="taskComposer"
        stopId="followup-stop"
        sendId="followup-send"
        sendLabel="Send follow-up"
      />
    </SurfaceElement>
  );
}
