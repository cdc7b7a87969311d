import type { BundleArea } from '../core/bundle-area.tsx';
import { CloseButton, MaximizeButton, MinimizeButton } from './window-controls.tsx';
import './window-controls.css';

export const windowsArea: BundleArea = {
  islands: {
    'mac-window-close': CloseButton,
    'mac-window-minimize': MinimizeButton,
    'mac-window-maximize': MaximizeButton,
  },
};
