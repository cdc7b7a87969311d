import { ArrowUp, AudioLines, Plus, Square } from 'lucide-preact';
import type { SurfaceControls, SurfaceName } from '../../../contracts/surfaces.ts';
import { SurfaceButton, type SurfaceButtonProps } from '../surface-button.tsx';
import { SurfaceElement, type SurfaceElementProps } from '../surface-element.tsx';
import { dropSecondPress } from './drop-second-press.ts';

export interface ComposerButtonsProps<Surface extends SurfaceName> {
  readonly surface: Surface;
  readonly stopId: SurfaceControls[Surface];
  readonly sendId: SurfaceControls[Surface];
  readonly sendLabel: string;
  readonly disabled?: boolean;
}

/**
 * What ends a composer: the button that sends, which stops an answer while nothing is typed, and one that stops it
 * beside a draft.
 */
export function ComposerButtons<Surface extends SurfaceName>({
  surface,
  stopId,
  sendId,
  sendLabel,
  disabled,
}: ComposerButtonsProps<Surface>) {
  const send = {
    surface,
    id: sendId,
    'aria-label': sendLabel,
    title: 'Send',
    disabled,
    onClickCapture: dropSecondPress,
  } as SurfaceElementProps<Surface, 'button'>;
  return (
    <>
      <SurfaceButton
        surface={surface}
        id={stopId}
        className="composer-stop"
        label="Stop generating"
        onClickCapture={dropSecondPress}
        hidden
      >
        <Square className="stop-generation-mark" aria-hidden="true" />
      </SurfaceButton>
      <SurfaceElement<Surface, 'button'> {...send} as="button" type="submit" className="composer-send">
        <ArrowUp className="orvan-send-mark" aria-hidden="true" />
        <Square className="stop-generation-mark" aria-hidden="true" />
      </SurfaceElement>
    </>
  );
}

/** Opens the menu of what can go along with a message. */
export function AddToPromptButton<Surface extends SurfaceName>(props: SurfaceButtonProps<Surface>) {
  return (
    <SurfaceButton
      className="composer-add-button"
      label="Add to prompt"
      aria-haspopup="menu"
      aria-controls="composer-add-menu"
      aria-expanded="false"
      {...props}
    >
      <Plus aria-hidden="true" />
    </SurfaceButton>
  );
}

/** Begins a conversation by voice. */
export function VoiceModeButton<Surface extends SurfaceName>(props: SurfaceButtonProps<Surface>) {
  return (
    <SurfaceButton className="voice-mode-button" label="Ask by voice" {...props}>
      <AudioLines aria-hidden="true" />
    </SurfaceButton>
  );
}
