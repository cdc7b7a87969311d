import type { SurfaceName } from '../../../contracts/surfaces.ts';
import type {
  ComposerLayout,
  ComposerLayoutFeature,
} from '../../../contracts/tasks/composer/composer-layout.ts';
import { surfaceState } from '../../core/surface-state.ts';

const DEFAULT_MAXIMUM = 168;
const FALLBACK_LINE = 24;

/** The elements that a composer shows above or below its text, however wide. */
const OWN_ROWS = '.chat-attachments, .followup-queue, .followup-take-back';

type Mirror = ReturnType<typeof createMirror>;

/** The styles that decide where a text breaks. */
const TEXT_STYLES = [
  ...['box-sizing', 'direction', 'line-height', 'letter-spacing', 'word-spacing', 'text-indent'],
  ...[
    'font-family',
    'font-size',
    'font-style',
    'font-weight',
    'font-stretch',
    'font-kerning',
    'font-variant',
  ],
  ...['text-transform', 'tab-size', 'white-space', 'overflow-wrap', 'word-break'],
  ...['top', 'right', 'bottom', 'left'].flatMap((side) => [
    `padding-${side}`,
    `border-${side}-width`,
    `border-${side}-style`,
  ]),
];

/**
 * Fits composers to their text. They stay one line high until that needs more; then it gets the whole width
 * and grows.
 */
export const composerLayout: ComposerLayoutFeature = {
  create() {
    const mirror = createMirror();
    let isDisposed = false;

    return Object.freeze<ComposerLayout>({
      resize(field, container, maximumHeight = DEFAULT_MAXIMUM) {
        if (isDisposed || !field || !container) return;
        const isMultiline = needsSeveralLines(field, spaceForText(field, container), mirror);
        markMultiline(container, isMultiline);
        fitHeight(field, isMultiline, maximumHeight);
      },
      dispose() {
        isDisposed = true;
        mirror.area.remove();
      },
    });
  },
};

/**
 * Measures a text as the composer would show it, by one text that changes: a node taken out of the page would end the
 * typing that one undo takes back.
 */
function createMirror() {
  const area = document.createElement('div');
  area.dataset.composerMeasure = 'true';
  const text = new Text();
  area.append(text);
  // In the flow it would make the whole window scrollable until its first use.
  area.style.cssText = 'position: fixed; visibility: hidden;';
  document.body.append(area);
  return { area, text };
}

/** How wide a line of text can be while all controls stand beside it. */
function spaceForText(field: HTMLElement, container: HTMLElement): number {
  const wrapper = field.parentElement === container ? field : (field.parentElement ?? field);
  const beside = [...container.children].filter(
    (child) => child !== wrapper && !child.matches(OWN_ROWS) && widthOf(child) > 0,
  );
  const styles = getComputedStyle(container);
  const taken = beside.reduce((sum, child) => sum + widthOf(child), 0);
  const gaps = pixels(styles.columnGap) * beside.length;
  const edges = wrapper === field ? 0 : horizontalEdges(getComputedStyle(wrapper));
  const padding = pixels(styles.paddingLeft) + pixels(styles.paddingRight);
  return Math.max(0, container.clientWidth - padding - taken - gaps - edges);
}

function needsSeveralLines(field: HTMLTextAreaElement, space: number, mirror: Mirror): boolean {
  const { area } = mirror;
  const text = field.value;
  if (text.includes('\n')) return true;
  if (!text || space === 0) return false;
  const styles = getComputedStyle(field);
  // All are read before the first is written: each read after a write works out the whole window's styles again.
  const textStyles = TEXT_STYLES.map((name) => `${name}: ${styles.getPropertyValue(name)};`);
  area.style.cssText = `position: fixed; left: -100000px; visibility: hidden; pointer-events: none; ${textStyles.join(' ')}`;
  Object.assign(area.style, {
    width: `${space}px`,
    height: '0',
    minHeight: '0',
    maxHeight: 'none',
    margin: '0',
    overflow: 'hidden',
  });
  const heightOf = (value: string) => {
    mirror.text.data = value;
    return area.scrollHeight;
  };
  const isLonger = heightOf(text) > heightOf('M') + 1;
  mirror.text.data = '';
  return isLonger;
}

function markMultiline(container: HTMLElement, isMultiline: boolean): void {
  const surface = container.dataset.rendererSurface as SurfaceName | undefined;
  if (surface) surfaceState(surface).className(container.id as never, 'is-multiline', isMultiline);
  else container.classList.toggle('is-multiline', isMultiline);
}

function fitHeight(field: HTMLTextAreaElement, isMultiline: boolean, maximumHeight: number): void {
  const styles = getComputedStyle(field);
  const oneLine = pixels(styles.minHeight) || pixels(styles.lineHeight) || FALLBACK_LINE;
  if (!isMultiline) {
    field.style.height = `${oneLine}px`;
    field.scrollTop = 0;
    return;
  }
  field.style.height = '0';
  const limit = pixels(styles.maxHeight) || maximumHeight;
  field.style.height = `${Math.min(Math.max(field.scrollHeight, oneLine), limit)}px`;
}

/** The width of an element in the lengths of the composer's own styles, however much the page is enlarged. */
const widthOf = (element: Element) => element.getBoundingClientRect().width / element.currentCSSZoom;

/** A length in pixels. Words such as "normal" and "none" count as nothing. */
const pixels = (length: string) => Number.parseFloat(length) || 0;

function horizontalEdges(styles: CSSStyleDeclaration): number {
  const { paddingLeft, paddingRight, borderLeftWidth, borderRightWidth } = styles;
  return [paddingLeft, paddingRight, borderLeftWidth, borderRightWidth].reduce(
    (sum, length) => sum + pixels(length),
    0,
  );
}
