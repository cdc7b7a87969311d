import { ownFilesInWords } from '../../../../page/utilities/own-files.ts';

/** An answer's text as it is shown: it is kept as it was written, with what is true only until somebody decides. */
export function toldText({ text, decision }: { readonly text: string; readonly decision?: unknown }): string {
  return ownFilesInWords(decision ? text.replace(/ Nothing has changed yet\.$/, '') : text);
}
