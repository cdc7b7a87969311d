// The dialog that gives the user a personal invitation link. Nothing is sent by it.
import { X } from 'lucide-preact';
import { useEffect, useRef, useState } from 'preact/hooks';
import { BRAND_DOMAIN, BRAND_NAME } from '#shared/brand-config.ts';
import { textOf } from '#shared/checks.ts';
import { errorMessage } from '#shared/coded-error.ts';
import type { HostedReplyAt } from '#shared/contracts/hosted-replies.ts';
import type { InviteFriendsFeature } from '../../contracts/home/spaces.ts';
import { copyText } from '../../page/utilities/copy-text.ts';
import { requestPolicy } from '../../page/utilities/request-policy.ts';
import { Button } from '../core/controls/button.tsx';
import { flushSync } from '../core/flush-sync.ts';
import { keepFocusWithin, useReturnedFocus } from '../core/keep-focus.ts';
import { useModal } from '../core/modal.ts';
import { createObservableStore, useObservableStore } from '../core/observable-store.ts';
import { announce } from './notices.ts';
import './invite-friends.css';

const NO_LINK = 'Could not create an invitation link.';
const PITCH = `Hey, try ${BRAND_NAME} as your everyday browser. It has built-in AI and connects to your apps through MCP to help with emails, meetings, and more.`;

interface Invitation {
  readonly link: string;
  /** 0 when the service names none. */
  readonly credits: number;
  readonly friendCredits: number;
}

const SHARE_PAGES = {
  X: (url, text) => ['https://x.com/intent/post', { text, url }],
  LinkedIn: (url) => ['https://www.linkedin.com/sharing/share-offsite/', { url }],
  WhatsApp: (url, text) => ['https://wa.me/', { text: `${text}\n\n${url}` }],
} satisfies Record<string, (link: string, message: string) => [string, Record<string, string>]>;

const dialog = createObservableStore({ isOpen: false, message: '', isError: false });
const say = (message: string, isError = false) => void dialog.patch({ message, isError });
const close = () => void flushSync(() => dialog.patch({ isOpen: false }));

export const inviteFriends: InviteFriendsFeature = {
  open() {
    if (dialog.snapshot().isOpen) document.querySelector<HTMLElement>('.invite-close')?.focus();
    else dialog.replace({ isOpen: true, message: '', isError: false });
  },
  close,
  setStatus(text) {
    announce(text);
    say(text);
  },
};

/** The link of an invitation. It is built here, so that the service can't have the user hand out another address. */
export function readInvitation(referral: HostedReplyAt<'/usage/v1/referrals'>): Invitation {
  const code = textOf(referral.code);
  const link = `https://${BRAND_DOMAIN}/invite/?ref=${code}`;
  const isOwn = !referral.url || URL.parse(textOf(referral.url))?.href === link;
  if (!/^[\w-]{1,512}$/.test(code) || !isOwn) throw new Error(NO_LINK);
  const reward = (value: unknown) => (Number.isInteger(value) ? Math.max(0, Number(value)) : 0);
  const credits = reward(referral.rewardCredits);
  return { link, credits, friendCredits: credits && reward(referral.friendRewardCredits) };
}

async function createInvitation(): Promise<Invitation> {
  await requestPolicy();
  return readInvitation((await window.OrvanApi.json('/api/referrals', { method: 'POST' })).referral);
}

export function InviteFriendsDialog() {
  return useObservableStore(dialog).isOpen ? <InviteCard /> : null;
}

function InviteCard() {
  const { message, isError } = useObservableStore(dialog);
  const card = useRef<HTMLDivElement>(null);
  const [state, setState] = useState<Invitation | 'creating' | 'failed'>('creating');
  const invitation = typeof state === 'string' ? undefined : state;
  useModal(card);
  useReturnedFocus(true, card);

  useEffect(() => {
    const first = state === 'creating' ? '.invite-close' : '.ui-button';
    card.current?.querySelector<HTMLElement>(first)?.focus();
    if (state !== 'creating') return;
    let isWanted = true;
    createInvitation().then(
      (made) => isWanted && setState(made),
      (failure) => {
        if (!isWanted) return;
        say(errorMessage(failure) || NO_LINK, true);
        setState('failed');
      },
    );
    return () => {
      isWanted = false;
    };
  }, [state]);

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape') return void (card.current && keepFocusWithin(card.current, event));
    event.stopPropagation();
    close();
  }

  function tryAgain(): void {
    say('');
    setState('creating');
  }

  return (
    <div className="orvan-dialog">
      <button
        type="button"
        className="orvan-dialog-backdrop"
        aria-label="Cancel"
        tabIndex={-1}
        onClick={close}
      />
      <div
        ref={card}
        role="dialog"
        aria-modal="true"
        aria-labelledby="invite-friends-title"
        className="dialog-card invite-friends"
        tabIndex={-1}
        onKeyDown={onKeyDown}
      >
        <button
          type="button"
          className="ui-icon-button invite-close"
          aria-label="Close invite friends"
          onClick={close}
        >
          <X size={16} aria-hidden="true" />
        </button>
        <div>
          <h2 id="invite-friends-title">Invite a friend</h2>
          <p className="dialog-detail">
            Give a friend a way to try {BRAND_NAME}. {benefitOf(invitation)} Use credits for paid agents and
            workflows in {BRAND_NAME}.
          </p>
        </div>
        {invitation ? (
          <Sharing {...invitation} />
        ) : (
          <div className="invite-step">
            {state === 'failed' ? (
              <Button type="button" onClick={tryAgain}>
                Try again
              </Button>
            ) : (
              <p role="status">Preparing your link…</p>
            )}
            <small>Nothing is sent automatically.</small>
          </div>
        )}
        <p role="status" className={isError ? 'is-error' : undefined}>
          {message}
        </p>
      </div>
    </div>
  );
}

function benefitOf({ credits, friendCredits }: Partial<Invitation> = {}): string {
  if (friendCredits)
    return 'When they activate your invitation, you each get a one-time AI credit bonus for this month.';
  return credits
    ? `Earn a one-time bonus of ${credits} AI credits for this month when a friend activates your invitation.`
    : 'Earn credits when they join through your link.';
}

function Sharing({ link, credits, friendCredits }: Invitation) {
  const field = useRef<HTMLInputElement>(null);
  const message = friendCredits
    ? `${PITCH}\n\nUse my invite link and we’ll each get a one-time bonus of ${friendCredits} AI credits, valid this month.`
    : PITCH;

  async function copy(done: string): Promise<void> {
    try {
      await copyText(link);
      say(done);
    } catch {
      field.current?.focus();
      field.current?.select();
      say('Could not copy the link. Select and copy it manually.', true);
    }
  }

  async function share([address, query]: [string, Record<string, string>]): Promise<void> {
    const url = `${address}?${new URLSearchParams(query)}`;
    const answer = await window.orvanBrowser?.openExternalUrl?.(url).catch(() => null);
    if (answer?.ok) say('Sharing page opened. Review your post before publishing.');
    else say(answer?.error || 'Could not open the sharing page.', true);
  }

  return (
    <>
      {friendCredits > 0 && (
        <section aria-label="Referral rewards">
          <dl className="invite-rewards">
            <div>
              <dt>You get</dt>
              <dd>+{credits} credits</dd>
            </div>
            <div>
              <dt>Your friend gets</dt>
              <dd>+{friendCredits} credits</dd>
            </div>
          </dl>
        </section>
      )}
      <div className="invite-step">
        <label htmlFor="invite-link">Your invitation link</label>
        <div className="invite-row">
          <input
            ref={field}
            id="invite-link"
            className="ui-field"
            aria-label="Invitation link"
            readOnly
            value={link}
          />
          <Button type="button" variant="primary" onClick={() => copy('Link copied. Ready to share.')}>
            Copy link
          </Button>
        </div>
      </div>
      <fieldset className="invite-step" aria-label="Share your link">
        <small>Share with</small>
        <div className="invite-row">
          {Object.entries(SHARE_PAGES).map(([channel, pageFor]) => (
            <Button key={channel} type="button" onClick={() => share(pageFor(link, message))}>
              {channel}
            </Button>
          ))}
          <Button
            type="button"
            onClick={() => copy('Link copied. Paste it into an Instagram message or Story link sticker.')}
          >
            Instagram
          </Button>
        </div>
        <small>Instagram copies your link so you can paste it into a message or Story.</small>
      </fieldset>
    </>
  );
}
