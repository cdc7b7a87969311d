/** Settles with what was typed when the form is sent, and with nothing when it is cancelled. */
export function awaitSecret(complaint: string): Promise<string | undefined> {
  const field = document.querySelector('input') as HTMLInputElement;
  const send = document.querySelector('footer button:last-child') as HTMLButtonElement;
  const alert = document.querySelector('[role=alert]') as HTMLElement;
  alert.textContent = complaint;
  field.disabled = false;
  send.disabled = false;
  field.focus();
  const { promise, resolve } = Promise.withResolvers<string | undefined>();
  const asking = new AbortController();
  const { signal } = asking;
  addEventListener(
    'submit',
    (event) => {
      event.preventDefault();
      resolve(field.value);
      field.value = '';
      // Until it is known whether it was right.
      field.disabled = true;
      send.disabled = true;
      alert.textContent = '';
    },
    { signal },
  );
  addEventListener('reset', () => resolve(undefined), { signal });
  addEventListener('keydown', ({ key }) => key === 'Escape' && resolve(undefined), { signal });
  return promise.finally(() => asking.abort());
}
