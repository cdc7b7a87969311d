import { AudioLines } from 'lucide-preact';
import { SurfaceButton } from '../core/surface-button.tsx';
import { SurfaceElement } from '../core/surface-element.tsx';

export function VoiceDockButton() {
  return (
    <SurfaceButton
      surface="voiceMode"
      id="voice-mode-dock"
      className="assistant-dock-mode voice-mode-dock"
      label="Open Ask by voice"
      title="Ask by voice"
    >
      <AudioLines size={18} aria-hidden="true" />
    </SurfaceButton>
  );
}

export function VoiceDockStatus() {
  return (
    <SurfaceElement surface="voiceMode" as="small" id="voice-mode-dock-status">
      Ready
    </SurfaceElement>
  );
}
