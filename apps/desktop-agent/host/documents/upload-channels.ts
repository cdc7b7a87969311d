// What a website's tab may ask about saved documents: whether there is help, and for help with one control.
import { isDocumentId } from '#common/documents/saved-files.ts';
import { membersOf, type Unread } from '#shared/checks.ts';
import { collectFormEvidence } from '#shared/web/form-evidence.in-page.ts';
import type { Messages, PageView, Sender, ShellWindow } from '#shell/types/index.ts';
import {
  fallBackToPicker,
  isUploadAwaited,
  type UploadAnswer,
  type UploadQuestion,
} from './upload-clicks.in-page.ts';
import { CANCELED, type DocumentUploadController, FALLBACK } from './upload-controller.ts';

export interface UploadChannelSources {
  readonly controller: DocumentUploadController;
  readonly enabled: () => boolean;
  readonly profileRoot: () => string;
  /** The window in which this view is the selected tab; none for a private tab or any other view. */
  readonly windowShowing: (view: PageView) => ShellWindow | undefined;
}

export function answerUploadChannels(messages: Messages, sources: UploadChannelSources): void {
  const { controller, enabled, profileRoot, windowShowing } = sources;

  function windowOf({ view, frame, url }: Sender): ShellWindow | undefined {
    return frame === view.mainFrame && /^https?:/.test(url) ? windowShowing(view) : undefined;
  }

  async function choose(sender: Sender, request: unknown): Promise<UploadAnswer> {
    const { index, requestId } = membersOf(request as Unread<UploadQuestion>);
    const window = windowOf(sender);
    if (!window || !Number.isInteger(index) || !isDocumentId(requestId)) return CANCELED;
    const { view } = sender;
    const { url } = view.state;
    const root = profileRoot();
    const isCurrent = () =>
      !view.state.closed &&
      view.state.url === url &&
      profileRoot() === root &&
      windowShowing(view) === window;
    const isAwaited = () => view.call(isUploadAwaited, [requestId]);
    const collect = () => view.call(collectFormEvidence, []);

    async function offer(): Promise<UploadAnswer> {
      if (!enabled()) return FALLBACK;
      const evidence = await collect();
      const field = evidence.fields.find((field) => field.index === index && field.kind === 'file');
      if (!field) return FALLBACK;
      const unchanged = async () =>
        JSON.stringify(await collect()) === JSON.stringify(evidence) && isCurrent();
      return controller.open({
        window: view.window,
        root,
        sender: view,
        url,
        field,
        evidence,
        isCurrent,
        isAwaited,
        unchanged,
      });
    }

    const answer = await offer();
    if (!isCurrent()) return CANCELED;
    if ('fallback' in answer) await view.call(fallBackToPicker, [requestId], { userGesture: true });
    return answer;
  }

  messages.answer('orvan-documents:available', (sender) => enabled() && windowOf(sender) !== undefined);
  messages.handle('orvan-documents:choose', choose);
}
