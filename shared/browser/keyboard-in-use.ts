/** Why automation's key or click was not sent, for the planner too. */
export const KEYBOARD_IN_USE =
  'The person has a dialog, a menu or a list open in this window, and until they close it all keys are for that. The last key or click was not sent. Wait a little before you try again.';
