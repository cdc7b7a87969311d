/** Lets the page open a link in its own way. */
export function opening(url: string, open: ((url: string) => void) | undefined): (event: MouseEvent) => void {
  return (event) => {
    event.preventDefault();
    open?.(url);
  };
}
