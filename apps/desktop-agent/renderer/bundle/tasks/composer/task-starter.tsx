import { ArrowUp, Globe, HatGlasses, X } from 'lucide-preact';
import type { SurfaceEvents } from '../../../contracts/surface-state.ts';
import type { TaskStarterHandlers } from '../../../contracts/tasks/composer/task-starter.ts';
import { brandText } from '../../core/brand-text.ts';
import { classNames } from '../../core/controls/class-names.ts';
import { AddToPromptButton, VoiceModeButton } from '../../core/controls/composer-buttons.tsx';
import { DictationButton } from '../../core/controls/dictation-button.tsx';
import { privateMode } from '../../core/notices/private-mode.ts';
import { useObservableStore } from '../../core/observable-store.ts';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { ChatAttachmentChips } from './attachment-chips.tsx';
import './composer.css';

const PRIVATE_SESSION =
  'Temporary private session. Your normal login cookies and {{BRAND_NAME}} history aren’t reused or saved.';

export const placeholderFor = (isPrivate: boolean) =>
  isPrivate ? 'Ask privately…' : 'Open a website or describe a task…';

export interface TaskStarterProps {
  /** Read when something happens, so that later handlers count at once. */
  readonly handlers: () => TaskStarterHandlers;
}

/** The composer of Home: an address or a task, typed, dictated or attached. */
export function TaskStarter({ handlers }: TaskStarterProps) {
  const isPrivate = useObservableStore(privateMode).enabled;

  function onKeyDown(event: SurfaceEvents['keydown']): void {
    if (handlers().onKeyDown?.(event)) return;
    if (event.key !== 'Enter' || event.shiftKey || event.isComposing) return;
    event.preventDefault();
    handlers().onSubmit?.();
  }

  return (
    <SurfaceElement
      surface="taskStarter"
      as="form"
      id="start-command-form"
      className={classNames('start-composer', isPrivate && 'is-private')}
      onSubmit={(event) => {
        event.preventDefault();
        handlers().onSubmit?.();
      }}
    >
      <ChatAttachmentChips id="start-chat-attachments" />
      <SurfaceElement
        surface="taskStarter"
        as="textarea"
        id="start-command"
        rows={1}
        autocomplete="off"
        spellcheck={true}
        placeholder={placeholderFor(isPrivate)}
        aria-label="Open a website or describe a task"
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls="composer-autocomplete"
        onInput={(event) => handlers().onInput?.(event.currentTarget)}
        onKeyDown={onKeyDown}
      />
      <PrivatePill isPrivate={isPrivate} onTurnedOff={() => handlers().onPrivateToggle?.()} />
      <AddToPromptButton
        surface="taskStarter"
        id="start-attachment-add"
        onClick={(event) => handlers().onAdd?.(event.currentTarget)}
      />
      <DictationButton surface="taskStarter" id="start-voice" label="Dictate a task" title="Dictate a task" />
      <VoiceModeButton
        surface="taskStarter"
        id="start-voice-mode"
        label="Start a voice conversation"
        aria-expanded="false"
        onClick={(event) => handlers().onVoiceMode?.(event.currentTarget)}
      />
      <SurfaceElement
        surface="taskStarter"
        as="button"
        id="start-send"
        type="submit"
        className="composer-send"
        aria-label="Start task"
        title="Start task"
      >
        <ArrowUp className="orvan-send-mark" aria-hidden="true" />
        <Globe className="website-open-mark" aria-hidden="true" />
      </SurfaceElement>
    </SurfaceElement>
  );
}

interface PrivatePillProps {
  readonly isPrivate: boolean;
  readonly onTurnedOff: () => void;
}

function PrivatePill({ isPrivate, onTurnedOff }: PrivatePillProps) {
  return (
    <button
      type="button"
      className="composer-private-pill pill"
      aria-label="Private task. Turn off private task"
      data-private-tooltip={brandText(PRIVATE_SESSION)}
      hidden={!isPrivate}
      onClick={() => {
        privateMode.set(false);
        onTurnedOff();
      }}
    >
      <HatGlasses size={14} aria-hidden="true" />
      Private
      <X size={12} aria-hidden="true" />
    </button>
  );
}
