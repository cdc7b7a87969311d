import { ArrowLeft, ArrowRight } from 'lucide-preact';
import { SurfaceButton } from '../../core/surface-button.tsx';

export function BackButton() {
  return (
    <SurfaceButton
      surface="browserNavigation"
      id="browser-back"
      className="ui-icon-button"
      label="Back"
      disabled
    >
      <ArrowLeft size={18} aria-hidden="true" />
    </SurfaceButton>
  );
}

export function ForwardButton() {
  return (
    <SurfaceButton
      surface="browserNavigation"
      id="browser-forward"
      className="ui-icon-button"
      label="Forward"
      disabled
    >
      <ArrowRight size={18} aria-hidden="true" />
    </SurfaceButton>
  );
}
