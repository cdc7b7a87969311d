import { ArrowLeft, ArrowRight, HatGlasses, Plus, SquareArrowOutUpRight } from 'lucide-preact';
import { isMac } from '../../../../page/utilities/platform.ts';
import { SurfaceButton } from '../../../core/surface-button.tsx';
import { SurfaceElement } from '../../../core/surface-element.tsx';

// The browser's own small controls. They only have their place here: the browser workspace drives them.

export function TabStripNewTab() {
  return (
    <SurfaceButton
      surface="browserChrome"
      id="browser-tab-new"
      className="ui-icon-button browser-tab-new"
      label="New tab"
      aria-keyshortcuts={isMac() ? 'Meta+T' : 'Control+T'}
    >
      <Plus size={18} aria-hidden="true" />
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
