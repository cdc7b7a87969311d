/**
 * Takes what is typed while Home is on its way. The page that is still on screen would get it otherwise. Home's field goes
 * on with it as soon as that has the keyboard, at the latest when what this gives is called.
 */
export function takeTyping(): () => void {
  const taker = document.createElement('textarea');
  taker.ariaLabel = 'What would you like to get done?';
  Object.assign(taker.style, {
    position: 'fixed',
    opacity: '0',
    pointerEvents: 'none',
    inset: '0 auto auto 0',
  });
  function handOn(): void {
    const { value } = taker;
    if (!value || !document.activeElement?.matches('#start-command')) return;
    taker.value = '';
    document.execCommand('insertText', false, value);
  }
  taker.addEventListener('blur', () => queueMicrotask(handOn));
  document.body.append(taker);
  taker.focus({ preventScroll: true });
  return () => {
    const field = document.querySelector<HTMLElement>('#start-command');
    if (document.activeElement === taker && field?.checkVisibility()) field.focus({ preventScroll: true });
    handOn();
    taker.remove();
  };
}
