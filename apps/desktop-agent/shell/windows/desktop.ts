import type { EngineSession } from '../engine/connection.ts';
import { createEmitter } from '../engine/emitter.ts';
import { ignoreGone, unsupported } from '../engine/errors.ts';
import type {
  Appearance,
  AppearanceMode,
  Bounds,
  Display,
  Outcome,
  Point,
  Screens,
  TakenPicture,
} from '../types/index.ts';
import type { FrameLink } from './frame-link.ts';
import { type ReportedScreen, watchDesktop } from './frame-page.in-page.ts';

export interface Desktop {
  readonly appearance: Appearance;
  readonly screens: Screens;
  /** Settles when `screens` are as good as they get before the first window, which is to open in its place. */
  readonly screensFound: Promise<void>;
  /**
   * Listens to a window for changes of the desktop. Every window tells the same; the newest one is listened
   * to.
   */
  follow(link: FrameLink): Promise<void>;
  /** Makes a document see the chosen appearance. */
  dress(document: EngineSession): Promise<void>;
}

const ASSUMED: Display = {
  id: '1',
  bounds: { x: 0, y: 0, width: 1440, height: 900 },
  workArea: { x: 0, y: 0, width: 1440, height: 900 },
  scale: 1,
  primary: true,
};

/** Colours, displays and pointer. The engine only tells them to a window, so the first one brings them. */
export function createDesktop(
  documents: () => Iterable<EngineSession>,
  findPointer: () => Promise<Point | undefined>,
  /** Where the system tells of more than our own windows. All of it is in the display's own pixels. */
  beyondWindows?: {
    readonly queryPointer: () => Promise<Point & { readonly isPressed: boolean }>;
    readonly queryMainScreen: () => Promise<Pick<Display, 'bounds' | 'workArea'> | undefined>;
    readonly captureScreen: (area: Bounds) => Promise<Outcome<TakenPicture>>;
  },
): Desktop {
  const appearanceEvents = createEmitter<{ changed: { readonly dark: boolean } }>();
  const screenEvents = createEmitter<{ changed: readonly Display[] }>();
  let mode: AppearanceMode = 'system';
  let systemDark = false;
  let displays: readonly Display[] = [ASSUMED];
  let pointer: Point = { x: 0, y: 0 };

  const isDark = () => (mode === 'system' ? systemDark : mode === 'dark');
  const primary = () => displays.find((display) => display.primary) ?? displays[0] ?? ASSUMED;

  function changeAppearance(change: () => void): void {
    const before = isDark();
    change();
    if (before !== isDark()) appearanceEvents.emit('changed', { dark: isDark() });
  }

  const screensFound = beyondWindows?.queryMainScreen().then(
    (screen) => {
      if (screen && displays[0] === ASSUMED) displays = [{ ...ASSUMED, ...screen }];
    },
    () => {},
  );

  async function dress(document: EngineSession): Promise<void> {
    const value = mode === 'system' ? '' : mode;
    await document.send('Emulation.setEmulatedMedia', {
      features: [{ name: 'prefers-color-scheme', value }],
    });
  }

  return Object.freeze({
    screensFound: screensFound ?? Promise.resolve(),
    dress,
    async follow(link: FrameLink) {
      link.onReport((report) => {
        if (report.kind === 'system-dark') changeAppearance(() => (systemDark = report.dark));
        if (report.kind === 'screens') {
          displays = report.screens.map(describeDisplay);
          screenEvents.emit('changed', displays);
        }
      });
      await link.call(watchDesktop);
    },
    appearance: Object.freeze({
      on: appearanceEvents.on,
      get mode() {
        return mode;
      },
      get dark() {
        return isDark();
      },
      setMode(next: AppearanceMode) {
        changeAppearance(() => (mode = next));
        // One that is just closing needs no colours any more.
        for (const document of documents()) dress(document).catch(ignoreGone);
      },
    }),
    screens: Object.freeze({
      on: screenEvents.on,
      get displays() {
        return displays;
      },
      get primary() {
        return primary();
      },
      displayAt: (point: Point) => displays.find(({ bounds }) => contains(bounds, point)) ?? primary(),
      async pointer() {
        const told = await beyondWindows?.queryPointer().catch(() => undefined);
        const { scale } = primary();
        if (told) {
          const { x, y, isPressed } = told;
          return { x: Math.round(x / scale), y: Math.round(y / scale), isPressed, exact: true };
        }
        pointer = (await findPointer()) ?? pointer;
        return { ...pointer, exact: false };
      },
      async capture({ bounds, scale }: Display) {
        if (!beyondWindows) return unsupported('This desktop gives no picture of the screen.');
        const [x, y, width, height] = [bounds.x, bounds.y, bounds.width, bounds.height].map((side) =>
          Math.round(side * scale),
        ) as [number, number, number, number];
        return beyondWindows.captureScreen({ x, y, width, height });
      },
    }),
  });
}

function describeDisplay(reported: ReportedScreen, index: number): Display {
  return Object.freeze({ id: String(index + 1), ...reported });
}

function contains(area: Display['bounds'], { x, y }: Point): boolean {
  return x >= area.x && y >= area.y && x < area.x + area.width && y < area.y + area.height;
}
