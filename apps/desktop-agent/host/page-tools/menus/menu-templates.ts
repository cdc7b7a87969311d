// Which items a right click offers, in a web page and in the UI. Carrying them out is `context-menus.ts`.
import { BRAND_NAME } from '#shared/brand-config.ts';
import { parseWebUrl } from '#shared/web/web-url.ts';
import type {
  Accelerator,
  AcceleratorKey,
  ContextMenuRequest,
  EditCommand,
  MenuCommand,
  MenuItem,
} from '#shell/types/index.ts';

const LONGEST_SELECTION = 4_000;
const LONGEST_LABEL = 48;
const MOST_SUGGESTIONS = 8;

export type Clicked = Omit<ContextMenuRequest, 'frame'>;
export type LinkTarget = 'foreground-tab' | 'background-tab' | 'incognito-tab';
export type MediaAction = 'playPause' | 'mute' | 'loop';

export interface SharedMenuActions {
  reload(): unknown;
  replaceMisspelling(word: string): unknown;
  addToDictionary(word: string): unknown;
  edit(command: EditCommand): unknown;
  openLink(url: string, target: LinkTarget): unknown;
  copyText(text: string): unknown;
  inspect(): unknown;
}

export interface ShellMenuActions extends SharedMenuActions {
  newTab(): unknown;
  newIncognitoTab(): unknown;
}

export interface PageMenuActions extends SharedMenuActions {
  readonly canGoBack: boolean;
  readonly canGoForward: boolean;
  readonly isWebPage: boolean;
  go(direction: 'back' | 'forward'): unknown;
  selection(action: 'search' | 'ask' | 'ask-page', text: string): unknown;
  saveUrl(url: string): unknown;
  /** The image, or the frame that the video shows. */
  copyPicture(): unknown;
  saveVideoFrame(): unknown;
  media(action: MediaAction): unknown;
  savePage(): unknown;
  savePdf(): unknown;
  openReadingMode(): unknown;
  createQrCode(): unknown;
  viewSource(): unknown;
}

type Section = readonly (MenuCommand | false)[] | false;

export function createBrowserContextMenuTemplate(clicked: Clicked, actions: PageMenuActions): MenuItem[] {
  const selection = clicked.selectionText.trim().slice(0, LONGEST_SELECTION);
  const shortened =
    selection.length > LONGEST_LABEL ? `${selection.slice(0, LONGEST_LABEL - 1)}…` : selection;
  const source = safeWebUrl(clicked.sourceUrl);
  const isPlainPage = !selection && !clicked.editable && !source && !safeWebUrl(clicked.linkUrl);
  const hasPageTools = isPlainPage && actions.isWebPage;
  const mediaType = source ? clicked.mediaType : 'none';
  const { isPaused, hasAudio, isMuted, canLoop, isLooping, canSave } = clicked.mediaFlags;

  return joinSections([
    isPlainPage && [
      actions.canGoBack && item('Back', () => actions.go('back'), 'Alt+Left'),
      actions.canGoForward && item('Forward', () => actions.go('forward'), 'Alt+Right'),
      item('Reload', actions.reload, primary('R')),
      item(`Ask ${BRAND_NAME}`, () => actions.selection('ask-page', '')),
    ],
    ...editingSections(clicked, actions, [
      item(`Search the web for “${shortened}”`, () => actions.selection('search', selection)),
      item(`Ask ${BRAND_NAME}`, () => actions.selection('ask', selection)),
    ]),
    linkSection(clicked, actions, actions.saveUrl),
    mediaType === 'image' && [
      item('Open image in new tab', () => actions.openLink(source, 'foreground-tab')),
      item('Save image as…', () => actions.saveUrl(source)),
      item('Copy image', actions.copyPicture),
      item('Copy image address', () => actions.copyText(source)),
    ],
    (mediaType === 'audio' || mediaType === 'video') && [
      item(isPaused ? 'Play' : 'Pause', () => actions.media('playPause')),
      hasAudio && item(isMuted ? 'Unmute' : 'Mute', () => actions.media('mute')),
      canLoop && { ...item('Loop', () => actions.media('loop')), checked: isLooping },
      canSave && item('Save media as…', () => actions.saveUrl(source)),
      item('Copy media address', () => actions.copyText(source)),
      mediaType === 'video' && item('Copy video frame', actions.copyPicture),
      mediaType === 'video' && item('Save video frame as…', actions.saveVideoFrame),
    ],
    [
      isPlainPage && item('Save page as…', actions.savePage, primary('S')),
      isPlainPage && item('Save as PDF…', actions.savePdf),
      hasPageTools && item('Open in Reading Mode', actions.openReadingMode),
      hasPageTools && item('Create QR code for this page', actions.createQrCode),
      hasPageTools && item('View page source', actions.viewSource),
      item('Inspect Element', actions.inspect),
    ],
  ]);
}

export function createShellContextMenuTemplate(clicked: Clicked, actions: ShellMenuActions): MenuItem[] {
  return joinSections([
    [
      item('New tab', actions.newTab, primary('T')),
      item('New incognito tab', actions.newIncognitoTab, primary('Shift+N')),
      item('Reload Home', actions.reload, primary('R')),
    ],
    ...editingSections(clicked, actions),
    linkSection(clicked, actions),
    [item('Inspect Element', actions.inspect)],
  ]);
}

/** Spelling, then the commands of a field or those of selected text. */
function editingSections(
  { editable, editFlags: flags, selectionText, misspelledWord, dictionarySuggestions }: Clicked,
  actions: SharedMenuActions,
  forSelection: readonly MenuCommand[] = [],
): Section[] {
  const edit = (label: string, command: EditCommand, key?: AcceleratorKey) =>
    item(label, () => actions.edit(command), key ? primary(key) : undefined);
  return [
    [
      ...dictionarySuggestions
        .slice(0, MOST_SUGGESTIONS)
        .map((word) => item(word, () => actions.replaceMisspelling(word))),
      misspelledWord !== '' && item('Add to dictionary', () => actions.addToDictionary(misspelledWord)),
    ],
    editable && [
      flags.canUndo && edit('Undo', 'undo', 'Z'),
      flags.canRedo && edit('Redo', 'redo', 'Shift+Z'),
      flags.canCut && edit('Cut', 'cut', 'X'),
      flags.canCopy && edit('Copy', 'copy', 'C'),
      flags.canPaste && edit('Paste', 'paste', 'V'),
      flags.canPaste && flags.canEditRichly && edit('Paste as plain text', 'pasteAndMatchStyle', 'Shift+V'),
      flags.canDelete && edit('Delete', 'delete'),
      flags.canSelectAll && edit('Select all', 'selectAll', 'A'),
    ],
    !editable &&
      selectionText.trim() !== '' && [
        edit('Copy', 'copy'),
        ...forSelection,
        edit('Select all', 'selectAll', 'A'),
      ],
  ];
}

function linkSection(
  { linkUrl }: Clicked,
  actions: SharedMenuActions,
  save?: (url: string) => unknown,
): Section {
  const link = safeWebUrl(linkUrl);
  return (
    link !== '' && [
      item(`Open link in new ${BRAND_NAME} tab`, () => actions.openLink(link, 'foreground-tab')),
      item('Open link in background tab', () => actions.openLink(link, 'background-tab')),
      item('Open link in new incognito tab', () => actions.openLink(link, 'incognito-tab')),
      save !== undefined && item('Save link as…', () => save(link)),
      item('Copy link address', () => actions.copyText(link)),
    ]
  );
}

function item(label: string, choose: () => unknown, accelerator?: Accelerator): MenuCommand {
  return { kind: 'command', label, choose, ...(accelerator && { accelerator, acceleratorIsHint: true }) };
}

function joinSections(sections: readonly Section[]): MenuItem[] {
  return sections
    .map((section) => (section || []).filter((entry) => entry !== false))
    .filter((items) => items.length > 0)
    .flatMap((items, index): MenuItem[] => (index === 0 ? items : [{ kind: 'separator' }, ...items]));
}

const primary = (key: AcceleratorKey): Accelerator => `CommandOrControl+${key}`;
const safeWebUrl = (value: string) => parseWebUrl(value)?.href ?? '';
