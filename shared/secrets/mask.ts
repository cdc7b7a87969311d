/** Takes a secret that was found, and gives what is to stand in its place. */
export type Mask = (secret: string) => string;
