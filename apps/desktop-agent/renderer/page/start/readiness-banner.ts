import type { StartupGlobal } from '../../contracts/globals/host.ts';

export type StartupStatus = NonNullable<Awaited<ReturnType<NonNullable<StartupGlobal['status']>>>>;

export interface ReadinessBanner {
  hide(): void;
  show(status: StartupStatus): void;
  /** Shows that a retry is under way for as long as it runs. */
  whileRetrying(work: () => Promise<unknown>): Promise<void>;
  onRetry(listener: () => void): void;
}

/** The notice a waiting or failing start shows; null on a page that has none. */
export function findReadinessBanner(document: Document, product: string): ReadinessBanner | null {
  const element = document.getElementById('runtime-readiness-banner');
  const title = document.getElementById('runtime-readiness-title');
  const detail = document.getElementById('runtime-readiness-detail');
  const retry = document.querySelector<HTMLButtonElement>('button#runtime-readiness-retry');
  if (!element || !title || !detail || !retry) return null;

  const write = (texts: readonly [title: string, detail: string]) => {
    [title.textContent, detail.textContent] = texts;
  };

  const banner: ReadinessBanner = {
    hide() {
      element.hidden = true;
    },
    show(status) {
      const { state = 'starting', retryable } = status;
      element.dataset.state = state;
      retry.hidden = !(state === 'recoverable_error' && retryable === true);
      write(statusTexts(product, status));
      element.hidden = false;
    },
    async whileRetrying(work) {
      retry.disabled = true;
      write(['Trying again…', `${product} is reopening the local profile.`]);
      try {
        await work();
      } finally {
        retry.disabled = false;
      }
    },
    onRetry(listener) {
      // A disabled button has no clicks, so a retry under way is never started twice.
      retry.addEventListener('click', listener);
    },
  };
  return Object.freeze(banner);
}

function statusTexts(product: string, { state = 'starting', stage, message }: StartupStatus) {
  if (state === 'starting') {
    const detail =
      stage === 'profile_activation'
        ? 'Waiting for secure storage. Respond to any system permission prompt to continue.'
        : 'Your browser will be ready shortly.';
    return ['Opening your profile…', detail] as const;
  }
  if (state === 'recoverable_error') {
    const detail = message || 'The local profile could not finish opening.';
    return [`${product} needs your attention`, detail] as const;
  }
  const detail = message || `Restart ${product} and try again.`;
  return [`${product} couldn’t open this profile`, detail] as const;
}
