// Answers a website that wants to capture a tab, a window or a screen: choosing one in the picker is the consent.
import { BRAND_NAME } from '#shared/brand-config.ts';
import type {
  Dialogs,
  DisplayCaptureAnswer,
  DisplayCaptureRequest,
  ShellWindow,
} from '#shell/types/index.ts';
import type { Permissions } from '../../permissions/contract.ts';
import type { Tab, Tabs } from '../../tabs/contract.ts';
import type { createShareSources, SourceList } from './share-sources.ts';
import type { DisplaySourceDialog } from './source-dialog.ts';

const MAC_SCREEN_RECORDING_SETTINGS =
  'x-apple.systempreferences:com.apple.preference.security?Privacy_ScreenCapture';
const BY_RULE: DisplayCaptureAnswer = Object.freeze({ refused: 'by-rule' });

export interface ChooserParts {
  readonly tabs: Pick<Tabs, 'forView'>;
  readonly permissions: Pick<Permissions, 'requestDisplayCapture'>;
  readonly listSources: ReturnType<typeof createShareSources>;
  readonly prompt: DisplaySourceDialog;
  readonly dialogs: Pick<Dialogs, 'message'>;
  readonly openUrl: (url: string) => Promise<unknown>;
  /** macOS keeps the application from recording the screen. */
  readonly isScreenBlocked: () => boolean;
}

export function createDisplaySourceChooser(parts: ChooserParts) {
  const { listSources, isScreenBlocked, openUrl } = parts;
  const openSettings = () => void openUrl(MAC_SCREEN_RECORDING_SETTINGS);

  async function choose(
    tab: Tab,
    request: DisplayCaptureRequest,
    asked: { readonly origin: string; readonly window: ShellWindow; readonly signal: AbortSignal },
  ): Promise<DisplayCaptureAnswer> {
    record('enumerating_sources');
    const load = () => listSources(tab, { withDesktop: !isScreenBlocked() }).then(withFailuresRecorded);
    const list = await load().catch(async (cause: unknown) => {
      record('source_enumeration_failed');
      if (isScreenBlocked()) await explainBlock(asked);
      throw new Error('Display source enumeration failed', { cause });
    });
    record('sources_ready', { sourceCount: list.sources.length });
    if (asked.signal.aborted) return retired();
    if (list.sources.length === 0 && !isScreenBlocked()) {
      record('no_sources');
      return BY_RULE;
    }
    record('chooser_opened');
    const options = { ...asked, tab, list, load, isScreenBlocked, openSettings };
    const choice = await parts.prompt({ ...options, audioRequested: request.audio });
    if (choice === 'cancelled') {
      record('cancelled_by_user');
      return { refused: 'by-person' };
    }
    if (!choice || asked.signal.aborted) return retired();
    record('source_selected');
    const { source, shareAudio } = choice;
    const isThere = source.isAvailable();
    record(isThere ? 'streams_prepared' : 'selected_source_unavailable', { sourceKind: source.kind });
    return isThere ? source.grant(shareAudio && request.audio) : BY_RULE;
  }

  async function explainBlock({ window, signal }: { window: ShellWindow; signal: AbortSignal }) {
    record('system_permission_blocked');
    const { button } = await parts.dialogs.message({
      window,
      signal,
      kind: 'info',
      title: 'Screen sharing',
      message: 'Allow screen recording in System Settings',
      detail: `Allow ${BRAND_NAME} to record your screen, then reopen the app and try sharing again. For a development build, macOS may list the terminal or editor that launched it.`,
      buttons: ['Open System Settings', 'Cancel'],
      defaultButton: 1,
      cancelButton: 1,
    });
    if (button === 0) openSettings();
  }

  return async (request: DisplayCaptureRequest): Promise<DisplayCaptureAnswer> => {
    const tab = parts.tabs.forView(request.view);
    if (!tab) return BY_RULE;
    let answer = BY_RULE;
    const allowed = await parts.permissions.requestDisplayCapture(tab, request.frame, async (asked) => {
      answer = await choose(tab, request, asked);
      return 'refused' in answer ? 'default' : 'granted';
    });
    // The page may have gone elsewhere while the person was choosing.
    return allowed || 'refused' in answer ? answer : BY_RULE;
  };
}

/** The same sources, with a line in the log when their pictures can't be had. Whoever shares can choose without them. */
function withFailuresRecorded(list: SourceList): SourceList {
  return {
    ...list,
    readDesktopPreviews: () =>
      list.readDesktopPreviews().catch((cause: unknown) => {
        record('preview_refresh_failed');
        throw new Error('Display previews unavailable', { cause });
      }),
  };
}

function retired(): DisplayCaptureAnswer {
  record('request_retired');
  return BY_RULE;
}

/**
 * Logs a step of a capture, for whoever looks into a meeting that can't share; it names no page and no
 * window.
 */
function record(stage: string, counts: Readonly<Record<string, string | number>> = {}): void {
  console.info(JSON.stringify({ event: 'browser_display_capture', stage, ...counts }));
}
