import { AppWindow, HatGlasses, Plus, SquareArrowOutUpRight } from 'lucide-preact';
import { SurfaceButton } from '../../core/surface-button.tsx';
import { SurfaceElement } from '../../core/surface-element.tsx';

// The browser's own small controls. They only have their place here: the browser workspace drives them.

export function TabStripNewTab() {
  return (
    <SurfaceButton surface="browserChrome" id="browser-tab-new" className="browser-tab-new" label="New tab">
      <Plus size={16} aria-hidden="true" />
    </SurfaceButton>
  );
}

export function ToolbarNewTab() {
  return (
    <SurfaceButton
      surface="browserChrome"
      id="new-browser-tab"
      className="toolbar-tool tab-tool"
      label="Open tab"
      title="Open a browser tab · ⌘T"
      aria-keyshortcuts="Meta+T"
    >
      <span className="browse-tool-icon">
        <AppWindow size={18} aria-hidden="true" />
      </span>
      <span className="browse-tool-copy">
        <strong>Open tab</strong>
        <small>Open a browser tab · ⌘T</small>
      </span>
    </SurfaceButton>
  );
}

export function IncognitoIndicator() {
  return (
    <SurfaceElement
      surface="browserChrome"
      as="span"
      id="browser-incognito-indicator"
      className="browser-incognito-indicator"
      title="Incognito tabs do not use your signed-in session and are cleared when the last incognito tab closes"
      hidden
    >
      <HatGlasses size={16} aria-hidden="true" />
      Incognito
    </SurfaceElement>
  );
}

export function PageNewTab() {
  return (
    <SurfaceButton
      surface="browserChrome"
      id="browser-new-tab"
      className="ui-icon-button"
      label="Open new tab"
      hidden
    >
      <Plus size={18} aria-hidden="true" />
    </SurfaceButton>
  );
}

export function OpenExternally() {
  return (
    <SurfaceButton
      surface="browserChrome"
      id="browser-open-external"
      className="ui-icon-button"
      label="Open in your default browser"
      hidden
    >
      <SquareArrowOutUpRight size={18} aria-hidden="true" />
    </SurfaceButton>
  );
}
