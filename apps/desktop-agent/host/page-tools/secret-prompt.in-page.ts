/** Settles with what was typed when the form is sent, and with nothing when it is cancelled. */
export function awaitSecret(): Promise<string | undefined> {
  const field = document.querySelector('input');
  field?.focus();
  return new Promise((answer) => {
    addEventListener('submit', (event) => {
      event.preventDefault();
      answer(field?.value);
      field?.form?.reset();
    });
    addEventListener('reset', () => answer(undefined));
    addEventListener('keydown', ({ key }) => key === 'Escape' && answer(undefined));
  });
}
