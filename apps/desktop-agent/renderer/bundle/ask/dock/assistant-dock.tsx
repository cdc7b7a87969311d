import { ArrowUp, MessageCircle, PanelRight } from 'lucide-preact';
import { brandText } from '../../core/brand-text.ts';
import { VoiceModeButton } from '../../core/controls/composer-buttons.tsx';
import { DictationButton } from '../../core/controls/dictation-button.tsx';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';
import { VoiceDockButton, VoiceDockStatus } from '../../voice/contract.ts';

/** The floating way to the assistant. It keeps its state while it is hidden. */
export function AssistantDock() {
  return (
    <SurfaceElement
      surface="assistantShell"
      as="aside"
      id="assistant-dock"
      className="assistant-dock"
      aria-label={brandText('{{BRAND_NAME}} assistant')}
      hidden
    >
      <DockForm />
      <SurfaceButton
        surface="assistantShell"
        id="assistant-dock-chat"
        className="assistant-dock-summary"
        label={brandText('Open {{BRAND_NAME}} chat')}
        aria-expanded="false"
      >
        <MessageCircle size={18} aria-hidden="true" />
        <SurfaceElement surface="assistantShell" as="strong" id="assistant-dock-title">
          {brandText('Ask {{BRAND_NAME}}')}
        </SurfaceElement>
        <VoiceDockStatus />
      </SurfaceButton>
      <DictationButton
        surface="assistantShell"
        id="assistant-dock-mic"
        className="assistant-dock-mode"
        title="Dictate into this field"
      />
      <VoiceDockButton />
    </SurfaceElement>
  );
}

function DockForm() {
  return (
    <SurfaceElement
      surface="assistantShell"
      as="form"
      id="assistant-dock-form"
      className="assistant-dock-form"
    >
      <PanelRight size={18} aria-hidden="true" />
      <SurfaceElement
        surface="assistantShell"
        as="input"
        id="assistant-dock-command"
        type="text"
        autocomplete="off"
        placeholder="Ask about this page…"
        aria-label="Ask about this page"
        aria-autocomplete="list"
        aria-haspopup="listbox"
        aria-controls="composer-autocomplete"
        aria-expanded="false"
      />
      <DictationButton surface="assistantShell" id="assistant-dock-dictate" />
      <VoiceModeButton surface="assistantShell" id="assistant-dock-voice" />
      <SurfaceElement
        surface="assistantShell"
        as="button"
        id="assistant-dock-send"
        type="submit"
        className="assistant-dock-send composer-send"
        aria-label={brandText('Send to {{BRAND_NAME}}')}
      >
        <ArrowUp aria-hidden="true" />
      </SurfaceElement>
    </SurfaceElement>
  );
}
