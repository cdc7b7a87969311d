import { MAY_HAVE_RUN } from '#shared/turns/proposal.ts';
import { ownFilesInWords } from '../../../../page/utilities/own-files.ts';
import { useProposal } from '../../answers/approvals/proposals.ts';

/** What a proposal ends with, which is true only until somebody decides. */
const UNTIL_DECIDED = [
  'Nothing has been sent',
  'Nothing has been saved or sent',
  'Nothing was saved or sent',
  'Nothing has changed yet',
  'It has not been submitted',
  'The document has not been changed',
  'This action has not run yet',
  MAY_HAVE_RUN.slice(0, -1),
  'This next action still needs your approval',
  'Approve this exact batch to continue',
  'Press the button below to go ahead',
];
const ENDING = new RegExp(`(?:\\s+(?:${UNTIL_DECIDED.join('|')})\\.)+$`);

/** An answer's text as it is shown. It is kept as it was written. */
export function toldText({ text, decision }: { readonly text: string; readonly decision?: unknown }): string {
  return ownFilesInWords(decision ? text.replace(ENDING, '') : text);
}

/** An answer's text while the step that it asks leave for may be decided, or already runs. */
export function useToldText(message: Parameters<typeof toldText>[0], approvalToken: string): string {
  const standing = useProposal(approvalToken);
  const isDecided = standing !== undefined && standing.state !== 'waits';
  return toldText({ text: message.text, decision: message.decision ?? isDecided });
}
