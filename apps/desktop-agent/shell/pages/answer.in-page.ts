/** Runs in a page. What the page has told before arrives before the answer. */
export function answer(): void {}
