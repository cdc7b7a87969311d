/** A short rising tone: listening has begun or ended. Without sound there is none. */
export function playAutoBrowseCue(): void {
  try {
    const context = new AudioContext();
    const tone = new OscillatorNode(context, { type: 'sine', frequency: 660 });
    const volume = new GainNode(context, { gain: 0.0001 });
    const now = context.currentTime;
    tone.frequency.setValueAtTime(660, now);
    tone.frequency.exponentialRampToValueAtTime(880, now + 0.08);
    volume.gain.setValueAtTime(0.0001, now);
    volume.gain.exponentialRampToValueAtTime(0.045, now + 0.012);
    volume.gain.exponentialRampToValueAtTime(0.0001, now + 0.16);
    tone.connect(volume).connect(context.destination);
    tone.onended = () => void context.close().catch(() => {});
    tone.start();
    tone.stop(now + 0.17);
  } catch {
    // A machine without sound still shows that it listens.
  }
}
