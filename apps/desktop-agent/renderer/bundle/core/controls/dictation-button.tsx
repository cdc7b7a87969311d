import { LoaderCircle, Mic, Square } from 'lucide-preact';
import type { SurfaceControls, SurfaceName } from '../../../contracts/surfaces.ts';
import { SurfaceButton } from '../surface-button.tsx';
import './dictation-button.css';

export interface DictationButtonProps<Surface extends SurfaceName> {
  readonly surface: Surface;
  readonly id: SurfaceControls[Surface];
  readonly className?: string;
  readonly label?: string;
  readonly title?: string;
}

/**
 * The button that begins and ends dictation. Its classes say which of the three marks shows: ready, listening, or
 * writing down what was said.
 */
export function DictationButton<Surface extends SurfaceName>({
  surface,
  id,
  className = 'voice-button',
  label = 'Dictate into this field',
  title = 'Dictate',
}: DictationButtonProps<Surface>) {
  return (
    <SurfaceButton surface={surface} id={id} className={className} label={label} title={title}>
      <Mic className="voice-microphone-icon" aria-hidden="true" />
      <Square className="voice-stop-icon" aria-hidden="true" />
      <LoaderCircle className="voice-spinner" aria-hidden="true" />
    </SurfaceButton>
  );
}
