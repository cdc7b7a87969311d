/** Takes text as it comes, and gives it on line by line. */
export function createLineReader(line: (text: string) => void): (piece: string) => void {
  let unread = '';
  return (piece) => {
    const lines = (unread + piece).split(/\r?\n/);
    unread = lines.pop() ?? '';
    lines.forEach(line);
  };
}
