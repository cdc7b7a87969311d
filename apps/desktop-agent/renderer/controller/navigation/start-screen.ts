/**
 * Puts the start screen into the page's own canvas until Home is entered, and then where the browser shows its pages,
 * so that Home is a tab among others.
 */
export function createStartScreen(browserPanel: Element | null) {
  const startScreen = document.querySelector<HTMLElement>('.start-screen');
  const slot = document.createComment('orvanta-home-page-slot');
  startScreen?.after(slot);

  return Object.freeze({
    moveToBrowser() {
      if (startScreen && browserPanel && startScreen.parentElement !== browserPanel)
        browserPanel.append(startScreen);
    },
    moveBack() {
      if (startScreen && slot.previousSibling !== startScreen) slot.before(startScreen);
    },
  });
}

export type StartScreen = ReturnType<typeof createStartScreen>;
