const numbers = (...values: readonly number[]) => Buffer.from(new Uint32Array(values).buffer);

/** A sound file of one byte for each of 8,000 moments in a second. Silence is 128. */
export function soundFile(samples: Buffer): Buffer {
  const { length } = samples;
  const form = numbers(16, 0x1_0001, 8000, 8000, 0x8_0001);
  return Buffer.concat([
    ...[Buffer.from('RIFF'), numbers(36 + length), Buffer.from('WAVEfmt '), form],
    ...[Buffer.from('data'), numbers(length), samples],
  ]);
}
