import { createContext } from 'preact';

/** Whether a message is being answered that may still change what waits above it. */
export const IsAnswering = createContext(false);
