import { ArrowRight, Globe, MessageCircle, Search } from 'lucide-preact';
import type { ComponentType } from 'preact';
import { useState } from 'preact/hooks';
import type { WebsiteSuggestion } from '../../contracts/core/orvan-dialog.ts';
import { BrandMark } from '../core/controls/brand-mark.tsx';
import { classNames } from '../core/controls/class-names.ts';
import './website-suggestions.css';

const SOURCE_ICONS = new Map<string, ComponentType<{ size: number }>>([
  ['search', Search],
  ['chatgpt', MessageCircle],
  ['orvanta', BrandMark],
  ['direct', ArrowRight],
]);

export interface WebsiteSuggestionListProps {
  readonly suggestions: readonly WebsiteSuggestion[];
  readonly selectedIndex: number;
  /** Gives each row an id, this one and its index, by which a field names the selected row. */
  readonly listId?: string;
}

export function WebsiteSuggestionList({ suggestions, selectedIndex, listId }: WebsiteSuggestionListProps) {
  return suggestions.map((suggestion, index) => (
    <WebsiteSuggestionRow
      // Two open tabs may show the same page.
      key={`${index}:${suggestion.url}`}
      {...suggestion}
      index={index}
      listId={listId}
      isSelected={index === selectedIndex}
    />
  ));
}

export interface WebsiteSuggestionRowProps extends WebsiteSuggestion {
  readonly index: number;
  readonly listId?: string | undefined;
  readonly isSelected: boolean;
  readonly tabAction?: 'open-another' | 'switch';
}

/** One place to go. Whoever shows the list finds the pressed row by its index. */
function WebsiteSuggestionRow(row: WebsiteSuggestionRowProps) {
  const { index, listId, isSelected, title, detail, url, source, sourceLabel, faviconUrl, tabAction } = row;
  return (
    <button
      type="button"
      role="option"
      className={classNames('ui-menu-item browser-address-suggestion', isSelected && 'is-selected')}
      aria-selected={isSelected}
      aria-keyshortcuts={tabAction === 'open-another' ? 'Alt+Enter' : undefined}
      id={listId && `${listId}-${index}`}
      data-address-suggestion={index}
      tabIndex={-1}
    >
      <SuggestionSourceIcon source={source} faviconUrl={faviconUrl} />
      <span className="browser-address-suggestion-text">
        <strong>{title || url}</strong>
        {detail && <small>{detail}</small>}
      </span>
      {sourceLabel && <small>{sourceLabel}</small>}
    </button>
  );
}

export interface SuggestionSourceIconProps {
  readonly source?: string;
  readonly faviconUrl?: string;
}

function SuggestionSourceIcon({ source = '', faviconUrl = '' }: SuggestionSourceIconProps) {
  // A new address is tried again.
  const [failed, setFailed] = useState('');
  const Icon = SOURCE_ICONS.get(source);
  const hasFavicon = !Icon && faviconUrl !== '' && faviconUrl !== failed;
  return (
    <span
      className={classNames('browser-address-suggestion-icon', hasFavicon && 'has-favicon')}
      aria-hidden="true"
    >
      {Icon && <Icon size={18} />}
      {hasFavicon && (
        <img
          src={faviconUrl}
          alt=""
          width={18}
          height={18}
          loading="lazy"
          referrerpolicy="no-referrer"
          onError={() => setFailed(faviconUrl)}
        />
      )}
      {!Icon && !hasFavicon && <Globe size={18} data-website-fallback />}
    </span>
  );
}
