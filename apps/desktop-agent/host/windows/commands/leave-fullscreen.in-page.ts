/** Ends the full screen of every element of the document: they can be stacked. */
export async function leaveFullscreen(): Promise<void> {
  while (document.fullscreenElement) await document.exitFullscreen();
}
