import {
  Columns2,
  type LucideIcon,
  Monitor,
  Moon,
  Palette,
  PanelLeft,
  PanelRight,
  PanelTop,
  PictureInPicture2,
  Sparkles,
  Sun,
} from 'lucide-preact';
import { useEffect, useState } from 'preact/hooks';
import { Segments } from '../../core/controls/segments.tsx';
import { useObservableStore } from '../../core/observable-store.ts';
import { feature } from '../../core/registry.ts';
import { type AskLayout, askLayout, saveAskLayout, showAskLayout } from './ask-layout.ts';
import { failed, NOTHING_YET, SettingCard, type Status, succeeded } from './setting-card.tsx';

type Choice = readonly [value: string, label: string, icon: LucideIcon, detail?: string];

const THEMES: readonly Choice[] = [
  ['system', 'System', Monitor],
  ['light', 'Light', Sun],
  ['dark', 'Dark', Moon],
];
const SIDEBAR_POSITIONS: readonly Choice[] = [
  ['left', 'Left', PanelLeft, 'More room for your apps'],
  ['top', 'Top', PanelTop, 'More room for the page'],
];
const SIDES: readonly Choice[] = [
  ['left', 'Left', PanelLeft],
  ['right', 'Right', PanelRight],
];
const LAYOUTS: readonly Choice[] = [
  ['docked', 'Beside website', Columns2, 'Shares the screen with Ask'],
  ['floating', 'Over website', PictureInPicture2, 'Keeps the website full width'],
];

export function ThemeSetting() {
  const host = window.orvanBrowser;
  const [mode, setMode] = useState(() => host?.getUiPreference?.('themeMode') ?? 'system');
  const [status, setStatus] = useState(NOTHING_YET);
  useEffect(() => host?.onThemeChanged?.((theme) => setMode(theme.mode)), []);

  function save(chosen: string): void {
    const saved = host?.setUiPreference?.('themeMode', chosen);
    setStatus(saved ? succeeded('Appearance updated') : failed('Could not save appearance preference.'));
    if (!saved) return;
    setMode(chosen);
    window.OrvanTheme.apply(chosen);
  }

  return (
    <SettingCard icon={Palette} title="Theme" text="System follows your device’s appearance." status={status}>
      <Choices label="Theme" choices={THEMES} value={mode} onChoose={save} />
    </SettingCard>
  );
}

export function SidebarPositionSetting() {
  const host = window.orvanBrowser;
  const read = () => host?.getUiPreference?.('sidebarPosition') ?? 'left';
  const [position, setPosition] = useState(read);
  const [status, setStatus] = useState<Status | null>(null);
  useEffect(() => host?.onUiPreferenceChanged?.(() => setPosition(read())), []);

  function save(chosen: string): void {
    const saved = chosen === position || host?.setUiPreference?.('sidebarPosition', chosen);
    setStatus(saved ? null : failed('Couldn’t save your layout. Try again.'));
    if (saved) setPosition(chosen);
  }

  return (
    <SettingCard
      icon={PanelLeft}
      title="Sidebar position"
      text="Keep Spaces and apps on the left, or move them to a compact bar at the top. Change it anytime."
      status={status}
      below={
        <Choices label="Sidebar position" choices={SIDEBAR_POSITIONS} value={position} onChoose={save} />
      }
    />
  );
}

export function AskLayoutSetting() {
  const { askPanelPosition, askPanelLayout, askPanelTransparency } = useObservableStore(askLayout);
  const [status, setStatus] = useState<Status | null>(null);

  function save(key: keyof AskLayout, value: string, name: string, news?: string): void {
    const saved = saveAskLayout(key, value);
    setStatus(saved ? null : failed(`Could not save Ask ${name}.`));
    if (saved) feature('toast').show(news);
  }

  const saveSide = (side: string) =>
    save('askPanelPosition', side, 'panel position', `Ask now opens on the ${side}.`);
  const saveLayout = (layout: string) =>
    save(
      'askPanelLayout',
      layout,
      'layout',
      `Ask now opens ${layout === 'floating' ? 'over' : 'beside'} the website.`,
    );

  const controls = (
    <>
      <h3>Position</h3>
      <Choices label="Position" choices={SIDES} value={askPanelPosition} onChoose={saveSide} />
      <h3>Layout</h3>
      <Choices label="Layout" choices={LAYOUTS} value={askPanelLayout} onChoose={saveLayout} />
      <h3>Transparency</h3>
      <p>How much of the website shows through Ask.</p>
      <div className="setting-range">
        <input
          type="range"
          aria-label="Transparency"
          min={0}
          max={50}
          value={askPanelTransparency}
          onInput={(event) => showAskLayout({ askPanelTransparency: event.currentTarget.value })}
          onChange={(event) => save('askPanelTransparency', event.currentTarget.value, 'transparency')}
        />
        {askPanelTransparency}%
      </div>
    </>
  );
  return (
    <SettingCard
      icon={Sparkles}
      title="Ask"
      text="Choose where Ask opens while you browse."
      status={status}
      below={controls}
    />
  );
}

function Choices(props: {
  readonly label: string;
  readonly choices: readonly Choice[];
  readonly value: string;
  readonly onChoose: (value: string) => void;
}) {
  return (
    <Segments
      label={props.label}
      value={props.value}
      onChoose={props.onChoose}
      choices={props.choices.map(([value, label, Icon, detail]) => [
        value,
        <>
          <Icon aria-hidden="true" />
          <span className="settings-two-lines">
            {label}
            {detail && <small>{detail}</small>}
          </span>
        </>,
      ])}
    />
  );
}
