import type { None } from '../pending.ts';

/** The window’s own controls. */
export interface WindowsContract {
  features: None;
  surfaces: {
    windowControls: 'mac-window-close' | 'mac-window-minimize' | 'mac-window-maximize';
  };
}
