import { GripVertical, X } from 'lucide-preact';
import { brandText } from '../../core/brand-text.ts';
import { BrandMark } from '../../core/controls/brand-mark.tsx';
import {
  AddToPromptButton,
  ComposerButtons,
  VoiceModeButton,
} from '../../core/controls/composer-buttons.tsx';
import { DictationButton } from '../../core/controls/dictation-button.tsx';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { ChatAttachmentChips } from '../../tasks/contract.ts';
import './ask-panel.css';
import './floating-ask.css';

const surface = 'browserAssistantPanel';

/** The frame of the conversation beside a page. Messages, suggestions and menus are drawn into its empty places. */
export function BrowserAssistantPanel() {
  return (
    <SurfaceElement
      surface={surface}
      as="aside"
      id="browser-assistant-panel"
      className="browser-assistant-panel"
      aria-label={brandText('Ask {{BRAND_NAME}}')}
      hidden
    >
      <Header />
      <section id="browser-assistant-workspace-root" aria-label="Google access for this site" hidden />
      <section
        id="browser-assistant-mcp-root"
        className="site-connections"
        aria-label="MCP connection context"
        hidden
      />
      <SurfaceElement
        surface={surface}
        as="section"
        id="browser-assistant-messages"
        className="browser-assistant-messages"
        aria-label="Conversation"
      >
        <SurfaceElement
          surface={surface}
          as="section"
          id="browser-assistant-empty"
          className="browser-assistant-empty"
        >
          <BrandMark size={32} />
          <SurfaceElement surface={surface} as="h2" id="browser-assistant-empty-heading">
            How can I help with this page?
          </SurfaceElement>
          <p>{brandText('Ask a question or tell {{BRAND_NAME}} what you need done.')}</p>
        </SurfaceElement>
        <div id="browser-assistant-message-list" className="browser-assistant-message-list" />
        <section
          id="browser-assistant-suggestions"
          className="browser-assistant-suggestions"
          aria-label="Suggestions for this page"
        />
        <SurfaceElement surface={surface} id="browser-assistant-workflow" hidden />
      </SurfaceElement>
      <p id="browser-assistant-read-out" className="visually-hidden" aria-live="polite" />
      <SurfaceElement
        surface={surface}
        id="browser-assistant-task-action"
        className="browser-assistant-task-action"
        hidden
      >
        <SurfaceButton
          surface={surface}
          id="browser-assistant-open-task"
          className="ui-button ui-button--primary"
        >
          Open review →
        </SurfaceButton>
      </SurfaceElement>
      <section
        id="browser-assistant-queue"
        className="browser-assistant-queue"
        aria-label="Queued follow-ups"
        aria-live="polite"
      />
      <Composer />
      <SurfaceButton
        surface={surface}
        id="browser-assistant-resize-handle"
        className="browser-assistant-resize-handle"
        role="separator"
        aria-orientation="vertical"
        label={brandText('Resize Ask {{BRAND_NAME}} panel')}
        title="Drag to resize"
        aria-description="Use the left and right arrow keys to resize. Double-click to reset the width."
        aria-valuemin={320}
        aria-valuemax={720}
        aria-valuenow={392}
        aria-valuetext={brandText('Ask {{BRAND_NAME}} width 392 pixels')}
      />
    </SurfaceElement>
  );
}

function Header() {
  return (
    <header className="browser-assistant-header">
      <button
        type="button"
        id="ask-floating-move"
        className="ui-icon-button ask-floating-move"
        aria-label="Move floating Ask"
        title="Drag to move. Arrow keys move; Home or double-click resets position and size."
      >
        <GripVertical size={16} aria-hidden="true" />
      </button>
      <strong>{brandText('Ask {{BRAND_NAME}}')}</strong>
      <div id="domain-threads-root" />
      <SurfaceButton
        surface={surface}
        id="browser-assistant-collapse"
        className="ui-icon-button"
        label={brandText('Close Ask {{BRAND_NAME}}')}
        title="Close chat"
        aria-controls="browser-assistant-panel"
      >
        <X size={18} aria-hidden="true" />
      </SurfaceButton>
    </header>
  );
}

function Composer() {
  return (
    <SurfaceElement
      surface={surface}
      as="form"
      id="browser-assistant-form"
      className="composer"
      aria-label={brandText('Message Ask {{BRAND_NAME}}')}
    >
      <ChatAttachmentChips id="browser-assistant-chat-attachments" />
      <SurfaceElement
        surface={surface}
        as="textarea"
        id="browser-assistant-command"
        rows={1}
        autocomplete="off"
        spellcheck={true}
        placeholder="Ask about this page…"
        aria-label={brandText('Ask {{BRAND_NAME}} about this page')}
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls="composer-autocomplete"
      />
      <AddToPromptButton surface={surface} id="browser-assistant-add" />
      <DictationButton surface={surface} id="browser-assistant-voice" />
      <VoiceModeButton surface={surface} id="browser-assistant-voice-mode" />
      <ComposerButtons
        surface={surface}
        stopId="browser-assistant-stop"
        sendId="browser-assistant-send"
        sendLabel={brandText('Send to {{BRAND_NAME}}')}
        disabled
      />
    </SurfaceElement>
  );
}
