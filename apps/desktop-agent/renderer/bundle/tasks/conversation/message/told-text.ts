import { ownFilesInWords } from '../../../../page/utilities/own-files.ts';
import { useProposal } from '../../answers/approvals/proposals.ts';

/** What a proposal ends with, which is true only until somebody decides. */
const UNTIL_DECIDED =
  /(?: (?:Nothing has (?:been sent|been saved or sent|changed yet)|This action has not run yet|This next action still needs your approval|Press the button below to go ahead)\.)+$/;

/** An answer's text as it is shown. It is kept as it was written. */
export function toldText({ text, decision }: { readonly text: string; readonly decision?: unknown }): string {
  return ownFilesInWords(decision ? text.replace(UNTIL_DECIDED, '') : text);
}

/** The same while the step that the answer asks leave for may be decided, or already runs. */
export function useToldText(message: Parameters<typeof toldText>[0], approvalToken: string): string {
  const standing = useProposal(approvalToken);
  const isDecided = standing !== undefined && standing.state !== 'waits';
  return toldText({ text: message.text, decision: message.decision ?? isDecided });
}
