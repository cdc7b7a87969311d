import type { SurfaceControls } from '../../contracts/surfaces.ts';
import { SurfaceButton } from '../core/surface-button.tsx';

interface WindowControlProps {
  readonly id: SurfaceControls['windowControls'];
  readonly label: string;
  readonly title: string;
}

export const CloseButton = () => <WindowControl id="mac-window-close" label="Close window" title="Close" />;

export const MinimizeButton = () => (
  <WindowControl id="mac-window-minimize" label="Minimize window" title="Minimize" />
);

export const MaximizeButton = () => (
  <WindowControl id="mac-window-maximize" label="Toggle full screen" title="Full Screen" />
);

function WindowControl({ id, label, title }: WindowControlProps) {
  return (
    <SurfaceButton
      surface="windowControls"
      id={id}
      className={`mac-window-control ${id}`}
      tabIndex={-1}
      label={label}
      title={title}
    />
  );
}
