import type { PasswordImportConsentModel } from './import-consent.ts';

/** Fills the page in and waits for the person's answer. Self-contained. */
export function confirmPasswordImport({
  browserName,
  profileName,
}: PasswordImportConsentModel): Promise<boolean> {
  const find = (id: string) => document.getElementById(id) as HTMLButtonElement;
  const [decline, agree] = [find('decline'), find('agree')];
  find('title').textContent = `Import ${browserName} passwords`;
  find('browser').textContent = `${browserName} profile`;
  find('profile').textContent = profileName;
  find('permission').textContent =
    `macOS may ask for your Mac password twice to unlock ${browserName} passwords.`;
  decline.focus();

  return new Promise((resolve) => {
    function answer(agreed: boolean): void {
      decline.disabled = agree.disabled = true;
      resolve(agreed);
    }
    decline.addEventListener('click', () => answer(false));
    agree.addEventListener('click', () => answer(true));
    addEventListener('keydown', (event) => {
      if (event.key === 'Escape') answer(false);
      if (event.key !== 'Tab') return;
      event.preventDefault();
      (document.activeElement === agree ? decline : agree).focus();
    });
  });
}
