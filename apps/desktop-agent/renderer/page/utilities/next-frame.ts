/** Resolves when the next frame is about to be drawn. A hidden window draws none. */
export const nextFrame = (): Promise<unknown> => new Promise((resolve) => requestAnimationFrame(resolve));
