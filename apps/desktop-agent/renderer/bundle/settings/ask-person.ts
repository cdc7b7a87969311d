import type { DialogOptions, DialogResult } from '../../contracts/core/orvan-dialog.ts';
import { feature } from '../core/registry.ts';

/** Puts one question in the product's dialog. Null when the person declines. */
export function askPerson(options: DialogOptions): Promise<DialogResult | null> {
  const dialog = feature('orvanDialog');
  return new Promise((resolve) => {
    function answer(result: DialogResult | null): void {
      dialog.close();
      resolve(result);
    }
    dialog.open({ ...options, onConfirm: answer, onCancel: () => answer(null) });
  });
}
