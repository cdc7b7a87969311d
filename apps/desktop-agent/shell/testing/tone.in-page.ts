/** Lets an element of the page play a tone, as a web page would play music. */
export async function playTone(frequency: number): Promise<void> {
  const [rate, seconds] = [8_000, 2];
  const samples = Int16Array.from({ length: rate * seconds }, (_, at) =>
    Math.round(20_000 * Math.sin((2 * Math.PI * frequency * at) / rate)),
  );
  const header = new DataView(new ArrayBuffer(44));
  const text = (at: number, letters: string) => {
    for (const [index, letter] of [...letters].entries()) header.setUint8(at + index, letter.charCodeAt(0));
  };
  const bytes = samples.byteLength;
  text(0, 'RIFF');
  header.setUint32(4, 36 + bytes, true);
  text(8, 'WAVEfmt ');
  header.setUint32(16, 16, true);
  header.setUint16(20, 1, true);
  header.setUint16(22, 1, true);
  header.setUint32(24, rate, true);
  header.setUint32(28, rate * 2, true);
  header.setUint16(32, 2, true);
  header.setUint16(34, 16, true);
  text(36, 'data');
  header.setUint32(40, bytes, true);
  const player = document.createElement('audio');
  player.loop = true;
  player.src = URL.createObjectURL(new Blob([header, samples], { type: 'audio/wav' }));
  document.body.append(player);
  await player.play();
}
