import { Globe, HatGlasses, MessageCircle } from 'lucide-preact';
import { useState } from 'preact/hooks';
import type { TabIcons } from '../../../contracts/tabs/chrome/tab-strip.ts';
import { BRAND_MARK_URL } from '../../core/controls/brand-mark.tsx';
import './tab-icon.css';

export interface BrowserTabIconProps extends Partial<TabIcons> {
  readonly loading?: boolean | undefined;
  readonly incognito?: boolean | undefined;
  readonly internal?: boolean | undefined;
  readonly isTask?: boolean | undefined;
  readonly initial?: string | undefined;
}

/** The icon before a tab's title. Of its addresses it shows the first that loads. */
export function BrowserTabIcon(icon: BrowserTabIconProps) {
  const { loading, incognito, internal, isTask, initial } = icon;
  const [failed, setFailed] = useState<readonly string[]>([]);
  const address = [
    internal ? BRAND_MARK_URL : icon.iconUrl,
    icon.fallbackIconUrl,
    icon.secondaryFallbackIconUrl,
  ]
    .map((candidate) => candidate?.trim())
    .find((candidate) => candidate && !failed.includes(candidate));

  function picture() {
    if (loading) return <span className="browser-tab-spinner" />;
    if (incognito) return <HatGlasses size={16} />;
    if (!address) return isTask ? <MessageCircle size={16} /> : <Globe size={16} />;
    return (
      <img
        key={address}
        src={address}
        alt=""
        width={16}
        height={16}
        loading="lazy"
        draggable={false}
        referrerpolicy="no-referrer"
        onError={() => setFailed((known) => [...known, address])}
      />
    );
  }

  return (
    <span className={`browser-tab-icon ${address ? 'has-favicon' : 'has-symbol'}`} aria-hidden="true">
      {picture()}
      <span className="browser-tab-initial">{initial}</span>
    </span>
  );
}
