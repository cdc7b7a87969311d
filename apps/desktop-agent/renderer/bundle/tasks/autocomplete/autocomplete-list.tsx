import { Bot, Globe, MessageCircle, Search, Sparkles, Workflow } from 'lucide-preact';
import { useState } from 'preact/hooks';
import type {
  AutocompleteItem,
  ComposerAutocompleteList,
  ShownSuggestions,
  SuggestionKind,
} from '../../../contracts/tasks/composer/composer-autocomplete.ts';
import { isMac } from '../../../page/utilities/platform.ts';
import { highlightComposerAutocompleteText } from '../../../page/utilities/text-utils.ts';
import { BrandMark } from '../../core/controls/brand-mark.tsx';
import { classNames } from '../../core/controls/class-names.ts';
import { mountStore } from '../../core/mount.tsx';
import { patchElement } from '../../core/patch-element.ts';
import { Popover } from '../../core/popover/popover.tsx';
import './autocomplete-list.css';

const SECTIONS = new Map<SuggestionKind, string>([
  ['connector', 'Connectors for this tab'],
  ['mcp', 'Tools for this tab'],
  ['agent', 'Agents'],
  ['workflow', 'Saved workflows'],
  ['skill', 'Actions'],
]);

const ICONS: Partial<Record<SuggestionKind, typeof Globe>> = {
  url: Globe,
  search: Search,
  workflow: Workflow,
  agent: Bot,
};

interface ListState {
  readonly shown: ShownSuggestions | null;
  readonly selectedIndex: number;
}

const CLOSED: ListState = { shown: null, selectedIndex: -1 };

const optionId = (index: number) => `composer-autocomplete-option-${index}`;

/** Rows as the list draws them: those of Home as they are given, others by their section. */
export function inDisplayOrder(items: readonly AutocompleteItem[]): readonly AutocompleteItem[] {
  if (items.some(({ homeIntent }) => homeIntent)) return items;
  return [...SECTIONS.keys()].flatMap((kind) => items.filter((item) => item.kind === kind));
}

/** Draws the list of suggestions. The focus stays in the composer, which names the selected row. */
export function createAutocompleteList(): ComposerAutocompleteList {
  const store = mountStore('composer-autocomplete-root', CLOSED, (state) => <AutocompleteList {...state} />);

  function replace(next: ListState): void {
    const before = store.snapshot().shown?.anchor;
    if (before) patchElement(before, 'aria-activedescendant', undefined);
    store.replace(next);
  }

  function select(wanted: number): number {
    const { shown, selectedIndex: current } = store.snapshot();
    if (!shown) return -1;
    const { length } = shown.items;
    const step = wanted < current ? -1 : 1;
    const selectedIndex = shown.items
      .map((_item, distance) => (((wanted + step * distance) % length) + length) % length)
      .find((index) => !shown.items[index]?.disabled);
    if (selectedIndex === undefined) return -1;
    store.patch({ selectedIndex });
    patchElement(shown.anchor, 'aria-activedescendant', optionId(selectedIndex));
    // With the frame: laying the page out for every key would hold up the typing.
    requestAnimationFrame(() => scrollToSelected(shown.anchor));
    return selectedIndex;
  }

  function scrollToSelected({ ownerDocument }: HTMLElement): void {
    const option = ownerDocument.getElementById(optionId(store.snapshot().selectedIndex));
    option?.scrollIntoView({ block: 'nearest' });
  }

  return Object.freeze({
    isOpen: () => store.snapshot().shown !== null,
    selectedIndex: () => store.snapshot().selectedIndex,
    show: (shown: ShownSuggestions) => replace({ shown, selectedIndex: -1 }),
    select,
    clear: () => replace(CLOSED),
  });
}

function AutocompleteList({ shown, selectedIndex }: ListState) {
  const items = shown?.items ?? [];
  const isHome = items.some(({ homeIntent }) => homeIntent);
  const sections = Map.groupBy(items.entries(), ([, { homeIntent, kind }]) => {
    if (homeIntent) return undefined;
    return isHome ? 'Suggested actions' : SECTIONS.get(kind);
  });
  return (
    <Popover
      open={shown !== null}
      anchor={shown?.anchor.closest('form') ?? shown?.anchor ?? null}
      placement={isHome ? 'bottom-start' : 'top-start'}
      matchAnchorWidth
      coversPage={false}
      role="region"
      aria-label="Suggestions"
      className={classNames('composer-autocomplete', isHome && 'is-home-intents')}
      onMouseDown={(event) => event.preventDefault()}
    >
      <div
        id="composer-autocomplete"
        role="listbox"
        aria-label="Matching tools, workflows and skills"
        tabIndex={0}
      >
        {shown &&
          [...sections].map(([name, rows]) => (
            // biome-ignore lint/a11y/useSemanticElements: a list box has no field sets.
            <div key={name ?? ''} role="group" aria-label={name}>
              {name && (
                <div className="composer-autocomplete-heading" aria-hidden="true">
                  {name}
                </div>
              )}
              {rows.map(([index, item]) => (
                <Option
                  key={index}
                  shown={shown}
                  item={item}
                  index={index}
                  isSelected={index === selectedIndex}
                />
              ))}
            </div>
          ))}
      </div>
    </Popover>
  );
}

interface OptionProps {
  readonly shown: ShownSuggestions;
  readonly item: AutocompleteItem;
  readonly index: number;
  readonly isSelected: boolean;
}

function Option({ shown, item, index, isSelected }: OptionProps) {
  const query = item.homeIntent ? '' : shown.query;
  const isWebSearch = item.kind === 'search';
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents lint/a11y/useFocusableInteractive: the composer has the keys.
    <div
      id={optionId(index)}
      role="option"
      className={classNames('ui-menu-item composer-autocomplete-option', item.disabled && 'is-unavailable')}
      aria-selected={isSelected}
      aria-disabled={item.disabled}
      aria-keyshortcuts={isWebSearch ? 'Alt+Enter' : undefined}
      onPointerMove={() => !item.disabled && shown.onPoint(index)}
      onClick={() => shown.onPress(index)}
    >
      <OptionIcon key={item.iconUrl} item={item} />
      <strong>
        <Marked text={item.label} query={query} />
      </strong>
      <small>
        <Marked text={item.description} query={query} />
      </small>
      <span className="composer-autocomplete-keys" aria-hidden="true">
        {isWebSearch && <kbd>{isMac() ? '⌥' : 'Alt'}</kbd>}
        {/* Hidden and not taken out: that would end the typing that one undo takes back. */}
        <kbd hidden={!isWebSearch && !isSelected}>{item.homeIntent ? 'Enter ↵' : '↵'}</kbd>
        {item.kind === 'url' && <span hidden={isSelected}>→</span>}
      </span>
    </div>
  );
}

function Marked({ text, query }: { readonly text: string; readonly query: string }) {
  const { before, match, after } = highlightComposerAutocompleteText(text, query);
  return (
    <>
      {before}
      {match && <mark>{match}</mark>}
      {after}
    </>
  );
}

function OptionIcon({ item }: { readonly item: AutocompleteItem }) {
  const [hasFailed, setFailed] = useState(false);
  const className = 'composer-autocomplete-icon';
  if (item.kind === 'ask') return <BrandMark className={className} />;
  if (item.iconUrl && !hasFailed) {
    const onError = () => setFailed(true);
    return (
      <img
        className={className}
        onError={onError}
        src={item.iconUrl}
        alt=""
        loading="lazy"
        referrerPolicy="no-referrer"
      />
    );
  }
  const Icon = item.icon === 'chat' ? MessageCircle : (ICONS[item.kind] ?? Sparkles);
  return <Icon className={className} aria-hidden="true" />;
}
