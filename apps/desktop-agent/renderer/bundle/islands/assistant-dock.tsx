import { ArrowUp, AudioLines, MessageCircle, PanelRight } from 'lucide-preact';
import { DictationButton } from '../composer/dictation-button.tsx';
import { brandText } from '../core/brand-text.ts';
import { SurfaceElement } from '../core/surface-element.tsx';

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
      <SurfaceElement
        surface="assistantShell"
        as="button"
        id="assistant-dock-chat"
        type="button"
        className="assistant-dock-summary"
        aria-label={brandText('Open {{BRAND_NAME}} chat')}
        aria-expanded="false"
      >
        <MessageCircle size={18} aria-hidden="true" />
        <SurfaceElement surface="assistantShell" as="strong" id="assistant-dock-title">
          {brandText('Ask {{BRAND_NAME}}')}
        </SurfaceElement>
        <VoiceDockStatus />
      </SurfaceElement>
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

export function VoiceDockButton() {
  return (
    <SurfaceElement
      surface="voiceMode"
      as="button"
      id="voice-mode-dock"
      type="button"
      className="assistant-dock-mode voice-mode-dock"
      aria-label="Open Ask by voice"
      title="Ask by voice"
    >
      <AudioLines size={18} aria-hidden="true" />
    </SurfaceElement>
  );
}

export function VoiceDockStatus() {
  return (
    <SurfaceElement surface="voiceMode" as="small" id="voice-mode-dock-status">
      Ready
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
      <SurfaceElement
        surface="assistantShell"
        as="button"
        id="assistant-dock-voice"
        type="button"
        className="voice-mode-button"
        aria-label="Ask by voice"
        title="Ask by voice"
      >
        <AudioLines aria-hidden="true" />
      </SurfaceElement>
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
