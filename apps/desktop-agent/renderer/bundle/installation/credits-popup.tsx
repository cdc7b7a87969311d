import { CircleCheck, Coins } from 'lucide-preact';
import { createPortal } from 'preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { BRAND_NAME } from '#shared/brand-config.ts';
import type { DefaultBrowserRewardsSnapshot, HomeNotice } from '#shared/installation/contract.ts';
import { Button } from '../core/controls/button.tsx';
import { useHeightOnPage } from '../core/height-on-page.ts';
import { ToastView } from '../core/notices/toast-view.tsx';
import { useObservableStore } from '../core/observable-store.ts';
import { defaultBrowserRewards } from './default-browser-rewards.ts';
import { useHomeInSight } from './home-in-sight.ts';
import './credits-popup.css';

const { consumeNotice, makeDefault, snapshot } = defaultBrowserRewards;

/** Home's offer to make the application the default browser, and how that went. The host gives it to one window. */
export function DefaultBrowserCreditsPopup() {
  const rewards = useObservableStore(defaultBrowserRewards);
  const offered = rewards.homePopup;
  const [ownerId] = useState(() => crypto.randomUUID());
  const [shown, setShown] = useState<HomeNotice | null>(null);
  const claimed = useRef('');

  function dismiss(): void {
    if (!shown) return;
    setShown(null);
    void consumeNotice(shown.id, 'dismiss', ownerId);
  }

  const isDue = shown !== null || (offered !== null && !offered.dismissed);
  const isHomeInSight = useHomeInSight(isDue, dismiss);

  async function claim(id: string): Promise<void> {
    claimed.current = id;
    const accepted = await consumeNotice(id, 'show', ownerId);
    if (claimed.current === id) claimed.current = '';
    const now = snapshot().homePopup;
    if (now?.id !== id) return;
    if (!accepted) setShown((notice) => (notice?.id === id ? notice : null));
    else if (!now.dismissed) setShown(now);
  }

  useEffect(() => {
    if (!isHomeInSight || !offered || offered.dismissed) return;
    if (offered.id !== shown?.id && offered.id !== claimed.current) void claim(offered.id);
  }, [isHomeInSight, offered?.id, offered?.dismissed]);

  const app = document.querySelector('.app');
  const notice = isHomeInSight && shown ? noticeToDraw(shown, rewards, ownerId) : null;
  if (!app || !notice) return null;
  return createPortal(<Popup notice={notice} rewards={rewards} dismiss={dismiss} />, app);
}

/** The notice as the host has it now, or the increase that has taken its place; null when neither may be seen. */
export function noticeToDraw(
  shown: HomeNotice,
  { homePopup: offered, accountId, allowance }: DefaultBrowserRewardsSnapshot,
  ownerId: string,
): HomeNotice | null {
  const isSame = offered?.id === shown.id;
  const notice = isSame ? offered : shown;
  const owner = shown.accountId ?? (offered?.slotId === shown.id ? offered.accountId : null);
  if (owner !== (accountId ?? null) || notice.dismissed) return null;
  if (notice.variant !== 'offer' && notice.variant !== 'native-offer' && !allowance?.eligible) return null;
  if (isSame) return notice;
  const isBeingReplaced = offered?.variant === 'updated' && !offered.dismissed;
  return isBeingReplaced && (!offered.shown || offered.ownerId === ownerId) ? notice : null;
}

interface PopupProps {
  readonly notice: HomeNotice;
  readonly rewards: DefaultBrowserRewardsSnapshot;
  readonly dismiss: () => void;
}

function Popup({ notice, rewards, dismiss }: PopupProps) {
  const popup = useRef<HTMLElement>(null);
  useHeightOnPage('--default-browser-popup-height', popup);
  const { native, allowance, busy } = rewards;
  const isOffer = ['offer', 'setup', 'native-offer'].includes(notice.variant);
  const isDone = isOffer && native?.isDefault === true && allowance?.deviceEligible !== true;
  const status = rewards.actionMessage || rewards.actionError;

  function close(): void {
    if (popup.current?.contains(document.activeElement)) document.getElementById('start-command')?.focus();
    dismiss();
  }

  return (
    <aside
      ref={popup}
      className="default-browser-reward-toast home-default-browser-popup"
      aria-label={isDone ? 'Default browser setup complete' : 'Default browser credits'}
    >
      <ToastView
        {...(isDone ? DONE : wordsFor(notice))}
        icon={isDone ? <CircleCheck /> : <Coins />}
        actions={
          isOffer && (
            <div className="default-browser-popup-actions">
              {isDone ? (
                <Button variant="soft" size="compact" onClick={close}>
                  Done
                </Button>
              ) : (
                <>
                  <Button variant="soft" size="compact" disabled={busy} onClick={() => void makeDefault()}>
                    {busy ? 'Checking…' : `Make ${BRAND_NAME} default`}
                  </Button>
                  {status && (
                    <p className="default-browser-popup-status" role="status">
                      {status}
                    </p>
                  )}
                </>
              )}
            </div>
          )
        }
        onDismiss={close}
      />
    </aside>
  );
}

const DONE = {
  message: `${BRAND_NAME} is your default browser`,
  detail: `Links from email and other apps now open in ${BRAND_NAME}.`,
};

function wordsFor({ variant, increaseCredits = 0, monthlyCredits }: HomeNotice) {
  const invitation = `Make ${BRAND_NAME} your default browser`;
  const benefit = `Links you click in other apps will open in ${BRAND_NAME}.`;
  if (variant === 'setup') {
    const credits = `Your account already receives ${monthlyCredits} free AI credits each month.`;
    return { message: invitation, detail: `${credits} ${benefit}` };
  }
  if (variant === 'offer' || variant === 'native-offer') {
    const isReward = Number.isSafeInteger(increaseCredits) && increaseCredits > 0;
    const reward = `. Get ${increaseCredits} extra AI credits/month.`;
    return { message: `${invitation}${isReward ? reward : ''}`, detail: benefit };
  }
  if (variant === 'updated')
    return {
      message: 'Your monthly credit limit increased!',
      detail: `You now get ${monthlyCredits} free AI credits each month.`,
    };
  return {
    message: `${increaseCredits} extra free credits each month`,
    detail: `Your monthly allowance is ${monthlyCredits} AI credits.`,
  };
}
