import { AppWindow, HatGlasses, Plus, SquareArrowOutUpRight } from 'lucide-preact';
import { SurfaceElement } from '../core/surface-element.tsx';
import type { IslandTable } from './mount-islands.tsx';

/** The browser's own small controls. They only have their place here: the browser workspace drives them. */
export const BROWSER_CHROME: IslandTable = [
  ['browser-tab-new', TabStripNewTab],
  ['new-browser-tab', ToolbarNewTab],
  ['browser-incognito-indicator', IncognitoIndicator],
  ['browser-new-tab', PageNewTab],
  ['browser-open-external', OpenExternally],
];

function TabStripNewTab() {
  return (
    <SurfaceElement
      surface="browserChrome"
      as="button"
      id="browser-tab-new"
      type="button"
      className="browser-tab-new"
      aria-label="New tab"
      title="New tab"
    >
      <Plus size={16} aria-hidden="true" />
    </SurfaceElement>
  );
}

function ToolbarNewTab() {
  return (
    <SurfaceElement
      surface="browserChrome"
      as="button"
      id="new-browser-tab"
      type="button"
      className="toolbar-tool tab-tool"
      aria-label="Open tab"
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
    </SurfaceElement>
  );
}

function IncognitoIndicator() {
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

function PageNewTab() {
  return (
    <SurfaceElement
      surface="browserChrome"
      as="button"
      id="browser-new-tab"
      type="button"
      className="ui-icon-button"
      aria-label="Open new tab"
      title="Open new tab"
      hidden
    >
      <Plus size={18} aria-hidden="true" />
    </SurfaceElement>
  );
}

function OpenExternally() {
  return (
    <SurfaceElement
      surface="browserChrome"
      as="button"
      id="browser-open-external"
      type="button"
      className="ui-icon-button"
      aria-label="Open in your default browser"
      title="Open in your default browser"
      hidden
    >
      <SquareArrowOutUpRight size={18} aria-hidden="true" />
    </SurfaceElement>
  );
}
