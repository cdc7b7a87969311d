// Choosing a USB, HID, serial or Bluetooth device, and pairing one. A site's permission only opens the chooser.
import type {
  DeviceRequest,
  Dialogs,
  Frame,
  MenuItem,
  Menus,
  PairingAnswer,
  PairingRequest,
  ShellWindow,
} from '#shell/types/index.ts';
import type { Tab } from '../tabs/contract.ts';
import { type GetContext, isSamePlace, watchDocument } from './page-context.ts';
import type { SitePermissions } from './site-permissions.ts';

const LONGEST_LABEL = 160;
const TYPED_PIN = /^\P{Cc}{1,16}$/u;
const REFRESH = Symbol('refresh');
const NOT_PAIRED: PairingAnswer = Object.freeze({ confirmed: false });

interface Asking {
  readonly origin: string;
  readonly window: ShellWindow;
  readonly signal: AbortSignal;
  isCurrent(): boolean;
}

export type DevicePermissions = ReturnType<typeof createBrowserDevicePermissions>;

export function createBrowserDevicePermissions(parts: {
  readonly tabOf: (frame: Frame) => Tab | undefined;
  readonly getContext: GetContext;
  readonly permissions: Pick<SitePermissions, 'check'>;
  readonly menus: Pick<Menus, 'popup'>;
  readonly dialogs: Pick<Dialogs, 'message'>;
}) {
  const { getContext } = parts;
  const underWay = new Set<string>();

  /** Asks one question of a sort for each page, and only while that is on the screen and may use such devices. */
  async function alone<Answer>(
    sort: string,
    frame: Frame,
    kind: string,
    ask: (asking: Asking) => Promise<Answer>,
  ): Promise<Answer | undefined> {
    const tab = parts.tabOf(frame);
    const context = tab && getContext(tab);
    const key = `${frame.view.id} ${sort}`;
    if (!tab || !context || underWay.has(key)) return undefined;
    const { origin } = frame;
    using document = watchDocument(tab, false);
    const { signal } = document;
    const isCurrent = () => {
      const now = getContext(tab);
      const isInPlace =
        !signal.aborted && isSamePlace(context, now) && now.presented && frame.origin === origin;
      return isInPlace && parts.permissions.check(tab, kind, origin);
    };
    underWay.add(key);
    try {
      if (!isCurrent()) return undefined;
      const answer = await ask({ origin, window: context.owner, signal, isCurrent });
      return isCurrent() ? answer : undefined;
    } catch {
      return undefined;
    } finally {
      underWay.delete(key);
    }
  }

  async function showChooser({ kind, devices }: DeviceRequest, { origin, window, signal }: Asking) {
    const chosen: (string | typeof REFRESH)[] = [];
    const note = (label: string): MenuItem => ({ kind: 'command', label, enabled: false });
    const entry = (label: string, answer: (typeof chosen)[number]): MenuItem => ({
      kind: 'command',
      label,
      choose: () => chosen.push(answer),
    });
    const found = devices().map(({ id, name }) =>
      entry((name || 'Unnamed device').slice(0, LONGEST_LABEL), id),
    );
    const items: MenuItem[] = [
      note(`${origin}: choose ${kind === 'serial' ? 'a serial port' : `a ${kind.toUpperCase()} device`}`),
      { kind: 'separator' },
      ...(found.length > 0 ? found : [note('No devices found. Connect a device, then refresh.')]),
      { kind: 'separator' },
      entry('Refresh devices', REFRESH),
      entry('Cancel', ''),
    ];
    await parts.menus.popup(items, { window, signal });
    return chosen[0];
  }

  /** The id of the chosen device; empty for none. */
  async function choose(request: DeviceRequest): Promise<string> {
    const id = await alone(request.kind, request.frame, request.kind, async (asking) => {
      let answer = await showChooser(request, asking);
      while (answer === REFRESH && asking.isCurrent()) answer = await showChooser(request, asking);
      return request.devices().find((device) => device.id === answer)?.id;
    });
    return id ?? '';
  }

  async function pair({ frame, deviceId, pairingKind, pin }: PairingRequest): Promise<PairingAnswer> {
    if (!deviceId || (pairingKind === 'confirmPin' && !pin)) return NOT_PAIRED;
    if (pairingKind === 'providePin') {
      const typed = await alone('pairing', frame, 'bluetooth', ({ origin, window, signal }) =>
        parts.dialogs.message({
          window,
          signal,
          message: 'Enter Bluetooth PIN',
          detail: `${origin} wants to pair with ${deviceId}. Enter the PIN shown on the device.`,
          fields: [{ label: 'Device PIN', secret: true, maxLength: 16 }],
          buttons: ['Pair', 'Cancel'],
          defaultButton: 0,
          cancelButton: 1,
        }),
      );
      const pin = typed?.button === 0 ? (typed.texts?.[0] ?? '') : '';
      return TYPED_PIN.test(pin) ? { confirmed: true, pin } : NOT_PAIRED;
    }
    const comparison = pairingKind === 'confirmPin' ? `\n\nDoes this PIN match the device? ${pin}` : '';
    const answer = await alone('pairing', frame, 'bluetooth', ({ origin, window, signal }) =>
      parts.dialogs.message({
        window,
        signal,
        kind: 'question',
        message: 'Pair Bluetooth device?',
        detail: `${origin} wants to pair with ${deviceId}.${comparison}`,
        buttons: ['Pair', 'Cancel'],
        defaultButton: 1,
        cancelButton: 1,
      }),
    );
    return { confirmed: answer?.button === 0 };
  }

  return Object.freeze({ choose, pair });
}
