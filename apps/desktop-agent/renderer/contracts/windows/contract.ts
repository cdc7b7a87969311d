/** The window’s own controls. */
export interface WindowsContract {
  surfaces: {
    windowControls: 'mac-window-close' | 'mac-window-minimize' | 'mac-window-maximize';
  };
}
