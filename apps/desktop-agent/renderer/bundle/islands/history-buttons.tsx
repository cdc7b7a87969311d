import { ArrowLeft, ArrowRight } from 'lucide-preact';
import { SurfaceElement } from '../core/surface-element.tsx';

export function BackButton() {
  return (
    <SurfaceElement
      surface="browserNavigation"
      as="button"
      id="browser-back"
      type="button"
      className="ui-icon-button"
      aria-label="Back"
      title="Back"
      disabled
    >
      <ArrowLeft size={18} aria-hidden="true" />
    </SurfaceElement>
  );
}

export function ForwardButton() {
  return (
    <SurfaceElement
      surface="browserNavigation"
      as="button"
      id="browser-forward"
      type="button"
      className="ui-icon-button"
      aria-label="Forward"
      title="Forward"
      disabled
    >
      <ArrowRight size={18} aria-hidden="true" />
    </SurfaceElement>
  );
}
